/**
 * An HTML record's body for a note, which has no styles: without what they hide, with a blank where they alone keep
 * "Warfarin 2" and "5 days" apart, and with a stopped medicine still struck out. Fields become their values.
 */
export function bodyAsShown({ documentElement, body }: Document): HTMLElement {
  const frame = document.createElement('iframe')
  frame.sandbox.add('allow-same-origin')
  frame.style.cssText = 'position: fixed; visibility: hidden; width: 800px'
  document.body.append(frame)
  frame.contentDocument!.documentElement.replaceWith(documentElement)
  const struckOut = new Set<Element | null>()
  const elements = Array.from(body.querySelectorAll<HTMLElement>('*'), (element) => {
    const { display, marginLeft, marginRight, textDecorationLine, verticalAlign } = getComputedStyle(element)
    if (textDecorationLine.includes('line-through') || struckOut.has(element.parentElement))
      struckOut.add(element)
    return {
      element,
      isHidden: display === 'none' || element.matches('option:not(:checked)'),
      isApart: display !== 'inline' || parseFloat(marginLeft) > 2 || parseFloat(marginRight) > 2,
      isExponent: verticalAlign === 'super',
    }
  })
  for (const { element, isHidden, isApart, isExponent } of elements) {
    if (struckOut.has(element) && !element.closest('s, del, strike')) strikeOut(element)
    if (isExponent) element.style.verticalAlign = 'super'
    if (isHidden) element.remove()
    else if (element.localName === 'input') element.replaceWith(` ${inputText(element as HTMLInputElement)} `)
    else if (isApart) {
      element.before(' ')
      element.after(' ')
    }
  }
  frame.remove()
  return body
}

function strikeOut(element: Element): void {
  for (const child of element.childNodes) {
    if (child.nodeType !== Node.TEXT_NODE || !child.textContent?.trim()) continue
    const struck = document.createElement('s')
    child.replaceWith(struck)
    struck.append(child)
  }
}

const inputText = ({ type, checked, value }: HTMLInputElement) =>
  ['checkbox', 'radio'].includes(type) ? `[${checked ? 'x' : ' '}]` : value
