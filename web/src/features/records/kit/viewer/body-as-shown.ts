/*
 * Moves the record into a hidden frame, because its style rules give computed values only in a
 * rendered document. One pass reads the styles of all elements, and a second changes the tree, so
 * no edit can alter a style still to be read. The passed document loses its root element to the
 * frame, and the returned body is that same, altered node.
 */
import { isSetApart, surroundWithBlanks } from '@/features/note/blocks'

/**
 * An HTML record's body for a note, which has no styles: without what they hide, and with the gaps, line breaks and
 * struck-out text that are due to them. Fields become their values.
 */
export function bodyAsShown({ documentElement, body }: Document): HTMLElement {
  const frame = document.createElement('iframe')
  // Same-origin access lets this code reach the frame's document, while scripts stay disabled
  // there.
  frame.sandbox.add('allow-same-origin')
  frame.style.cssText = 'position: fixed; visibility: hidden; width: 800px'
  document.body.append(frame)
  frame.contentDocument!.documentElement.replaceWith(documentElement)
  const struckOut = new Set<Element | null>()
  // Parents come before their children here, so a strike-through, which computed styles do not
  // inherit, can be handed down through struckOut.
  const elements = Array.from(body.querySelectorAll<HTMLElement>('*'), (element) => {
    const style = getComputedStyle(element)
    const { display, textDecorationLine, verticalAlign, whiteSpace } = style
    if (textDecorationLine.includes('line-through') || struckOut.has(element.parentElement))
      struckOut.add(element)
    return {
      element,
      isHidden: display === 'none' || element.matches('option:not(:checked)'),
      isApart: isSetApart(style),
      isExponent: verticalAlign === 'super',
      keepsLines: whiteSpace.startsWith('pre') && !element.closest('pre'),
    }
  })
  for (const { element, isHidden, isApart, isExponent, keepsLines } of elements) {
    // Runs before the striking out, so that the pieces of a split text are wrapped too.
    if (keepsLines) for (const text of textsIn(element)) text.replaceWith(...withLineBreaks(text.data))
    // Handles an element's direct texts only; its descendants are in the set themselves.
    if (struckOut.has(element) && !element.closest('s, del, strike'))
      for (const text of textsIn(element)) {
        const struck = document.createElement('s')
        text.replaceWith(struck)
        struck.append(text)
      }
    // Written inline because the style sheet no longer applies outside the frame.
    if (isExponent) element.style.verticalAlign = 'super'
    if (isHidden) element.remove()
    else if (element.localName === 'input') element.replaceWith(` ${inputText(element as HTMLInputElement)} `)
    else if (element.localName === 'textarea') element.replaceWith(' ', ...element.childNodes, ' ')
    else if (isApart) surroundWithBlanks(element)
  }
  frame.remove()
  return body
}

/**
 * Copied into an array because the callers replace nodes while looping, and childNodes is live.
 */
const textsIn = ({ childNodes }: Element) =>
  [...childNodes].filter((node): node is Text => node instanceof Text && node.data.trim() !== '')

/**
 * "a\nb" becomes a, a br element and b.
 */
const withLineBreaks = (text: string) =>
  text.split('\n').flatMap((line, index) => (index > 0 ? [document.createElement('br'), line] : line))

const inputText = ({ type, checked, value }: HTMLInputElement) =>
  ['checkbox', 'radio'].includes(type) ? `[${checked ? 'x' : ' '}]` : value
