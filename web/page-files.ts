/** The routes of the web application that have a file of their own in its build, without ".html". */
export const pageFiles = [
  '404',
  'new-session',
  'session',
  'onboarding',
  'settings/print',
  'integrations',
  'template',
  'template/create',
  'template/edit',
]
