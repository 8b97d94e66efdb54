// A patch names sections by index, but `base_versions` names them by key. After the doctor has moved, added
// or deleted a section, every version can still match while an index means another section.

import type { Editor } from '@tiptap/core'

type Keyed = readonly { key: string }[]

const keysAsRead = new WeakMap<Editor, string[]>()

/** Call it whenever the agent is told the order of a note's sections. */
export function rememberOrder(editor: Editor, sections: Keyed): void {
  keysAsRead.set(
    editor,
    sections.map(({ key }) => key),
  )
}

/** Whether the index of one of these sections has changed since the agent was last told the order. */
export function hasShifted(editor: Editor, sections: Keyed, keys: ReadonlySet<string>): boolean {
  const asRead = keysAsRead.get(editor)
  return !!asRead && sections.some(({ key }, index) => keys.has(key) && asRead[index] !== key)
}
