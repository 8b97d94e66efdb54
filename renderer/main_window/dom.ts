type Props = Record<string, string | boolean | ((event: Event) => void) | undefined>

/** Makes an element: `h('button', { class: 'primary', onclick: signIn }, 'Sign in')`. */
export function h<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  props: Props = {},
  ...children: (Node | string | null)[]
): HTMLElementTagNameMap[K] {
  const element = document.createElement(tag)
  for (const [name, value] of Object.entries(props)) {
    if (typeof value === 'function') element.addEventListener(name.slice(2), value)
    else if (value === true) element.setAttribute(name, '')
    else if (typeof value === 'string') element.setAttribute(name, value)
  }
  element.append(...children.filter((child) => child !== null))
  return element
}

/** Parses SVG markup. Only for the application's own drawings: the markup is not sanitised. */
export function drawing(svg: string): Element {
  const holder = document.createElement('template')
  holder.innerHTML = svg.trim()
  return holder.content.firstElementChild!
}
