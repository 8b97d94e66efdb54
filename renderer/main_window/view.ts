/** What one route shows. */
export interface View {
  element: HTMLElement
  /** Called when the page leaves the route. */
  stop?: () => void
}
