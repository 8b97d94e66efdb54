import axe from 'axe-core'
import type { Page } from 'playwright-core'

declare const window: { axe: typeof axe }
declare const document: {
  getAnimations(): { effect: { getComputedTiming(): { endTime: number } }; finished: Promise<unknown> }[]
}

/** The "Type to add …" row reads like a placeholder, and its name says which category it adds to. */
const isIntended = (rule: string, html: string) =>
  rule === 'label-content-name-mismatch' && html.includes('aria-label="Add an entry to ')

/** What axe-core rates serious or critical on the page, one line for each element. */
export async function accessibilityFindings(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source)
  const { violations } = await page.evaluate(async () => {
    // Text that is still fading in has too little contrast
    const ending = document
      .getAnimations()
      .filter(({ effect }) => effect.getComputedTiming().endTime < Infinity)
    await Promise.allSettled(ending.map(({ finished }) => finished))
    // Frames hold third-party documents
    return window.axe.run({ resultTypes: ['violations'], iframes: false, preload: false })
  })
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes
        .filter(({ html }) => !isIntended(id, html))
        .map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`),
    )
}
