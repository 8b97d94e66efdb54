export { TemplateCreatePage, TemplateEditPage } from './template-editor-page'
export { TemplatesPage } from './templates-page'
