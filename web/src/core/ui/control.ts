/** The styles shared by all fields: text inputs, selects and date pickers. */
export const controlLook = [
  'w-full rounded-md border border-line-strong bg-surface px-3 text-sm text-ink transition-colors',
  'not-disabled:hover:border-ink-faint focus-visible:border-primary focus-visible:outline-offset-0',
  'disabled:cursor-not-allowed disabled:border-line disabled:bg-sunken disabled:text-ink-faint',
  'aria-invalid:border-danger aria-invalid:focus-visible:outline-danger',
].join(' ')
