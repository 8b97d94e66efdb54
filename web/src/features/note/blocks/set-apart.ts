const SPACING = ['margin', 'padding'].flatMap((kind) =>
  ['left', 'right', 'inline-start', 'inline-end'].map((side) => `${kind}-${side}`),
)

function isWide(length: string): boolean {
  const pixels = parseFloat(length) * (length.endsWith('em') ? 16 : 1)
  return pixels > 3
}

/** Whether only this style keeps an element's text apart from the text beside it, as in columns. */
export const isSetApart = (style: CSSStyleDeclaration): boolean =>
  !['', 'inline'].includes(style.display) ||
  style.position === 'absolute' ||
  !['', 'none'].includes(style.getPropertyValue('float')) ||
  SPACING.some((name) => isWide(style.getPropertyValue(name)))

/** For a note, which has no styles. No blank comes before a full stop or a comma. */
export function surroundWithBlanks(element: Element): void {
  element.before(' ')
  if (!/^[.,;:)](?!\d)/.test(element.nextSibling?.textContent ?? '')) element.after(' ')
}
