/** In session storage: the dialog that a URL asked for with "?modal=", until the sidebar has shown it. */
export const PENDING_MODAL_KEY = 'nalvoscribe:pending-modal'
