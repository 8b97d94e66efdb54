/**
 * Builds the DOM nodes that the widget's views are made of: plain elements, inline SVG icons and
 * buttons. Both `icon` and `button` go through `element`, where string children become text nodes
 * and are not parsed as HTML. Only `icon` writes markup, and it takes that from the fixed `shapes`
 * table.
 */
type Child = Node | string

/** `element('div', { class: 'pill' }, 'Saved')` */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Record<string, string> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value)
  made.append(...children)
  return made
}

const shapes = {
  pause: '<path d="M9 6v12M15 6v12"/>',
  play: '<path d="M8 5.5v13l10-6.5z" fill="currentColor"/>',
  stop: '<rect x="7" y="7" width="10" height="10" rx="1.5" fill="currentColor"/>',
  check: '<path d="m5 12.5 4.5 4.5L19 7.5"/>',
  warning: '<circle cx="12" cy="12" r="9"/><path d="M12 7.5v5.5M12 16.3v.2"/>',
  close: '<path d="m7 7 10 10M17 7 7 17"/>',
}

export function icon(name: keyof typeof shapes): HTMLElement {
  const holder = element('span', { class: `icon ${name}`, 'aria-hidden': 'true' })
  holder.innerHTML =
    '<svg viewBox="0 0 24 24" width="20" height="20" fill="none" stroke="currentColor" stroke-width="2.2"' +
    ` stroke-linecap="round" stroke-linejoin="round">${shapes[name]}</svg>`
  return holder
}

/** With an icon, the label becomes the accessible name and the tooltip. */
export function button(label: string, content: Child, kind: string, onClick: () => void): HTMLButtonElement {
  // With string content the label is not used, because the visible text already names the button,
  // as in 'Retry'.
  const named: Record<string, string> =
    typeof content === 'string' ? {} : { 'aria-label': label, title: label }
  const made = element('button', { type: 'button', class: kind, ...named }, content)
  made.addEventListener('click', onClick)
  return made
}
