import type { Page } from 'playwright-core'

/** The controls of the session screen. */
export function workspaceOf(page: Page) {
  const tabs = page.getByRole('tablist', { name: 'Session', exact: true })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  return {
    press,
    tab: (name: string) => tabs.getByRole('tab', { name }),
    /** The labels after the three fixed tabs. */
    noteTabs: async () => (await tabs.getByRole('tab').allInnerTexts()).slice(3),
    /** The editor of the active tab. */
    note: page.locator('[data-print-content] > :not([hidden]) .ProseMirror'),
    footer: page.getByRole('main').locator('footer').last(),
    /** Opens the "Add or convert" menu and follows these entries. */
    pickFromAddMenu: async (...entries: string[]) => {
      await press('Add or convert')
      const menu = page.getByRole('dialog', { name: 'Add or convert' })
      for (const name of entries) await menu.getByRole('button', { name }).first().click()
    },
  }
}
