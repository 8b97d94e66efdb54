import type { ChainedCommands, Editor } from '@tiptap/core'
import { redoNoScroll, undoNoScroll } from '@tiptap/pm/history'
import { returnFocus } from '../editing/insert-anchor'
import { sectionInsertCommands } from '../insert/section-commands'

interface CommandPayload {
  level?: number
  alignment?: string
  href?: string
  color?: string
  fontFamily?: string
}

/** Every command of the editor component. The menus can offer no other. */
export type CommandName =
  | 'focus'
  | '__suppressBlur'
  | '__unsuppressBlur'
  | keyof typeof commands
  | keyof typeof sectionInsertCommands

export type ExecCommand = (command: CommandName, payload?: CommandPayload) => void

type Command = (chain: ChainedCommands, payload: CommandPayload) => ChainedCommands

const commands = {
  heading: (chain, { level }) => chain.toggleHeading({ level: (level || 1) as 1 | 2 | 3 }),
  paragraph: (chain) => chain.setParagraph(),
  bold: (chain) => chain.toggleBold(),
  italic: (chain) => chain.toggleItalic(),
  underline: (chain) => chain.toggleUnderline(),
  strike: (chain) => chain.toggleStrike(),
  bulletList: (chain) => chain.toggleBulletList(),
  orderedList: (chain) => chain.toggleOrderedList(),
  taskList: (chain) => chain.toggleTaskList(),
  blockquote: (chain) => chain.toggleBlockquote(),
  // Never in place of selected text, which is out of sight while a table cell has the focus
  hr: (chain) =>
    chain
      .command(({ tr, commands }) => tr.selection.empty || commands.setTextSelection(tr.selection.to))
      .setHorizontalRule(),
  align: (chain, { alignment = 'left' }) => chain.setTextAlign(alignment),
  link: (chain, { href }) => (href ? chain.setLink({ href }) : chain.unsetLink()),
  undo: (chain) => chain.undo(),
  redo: (chain) => chain.redo(),
  color: (chain, { color = '' }) => chain.setColor(color),
  fontFamily: (chain, { fontFamily = '' }) => chain.setFontFamily(fontFamily),
} satisfies Record<string, Command>

const textCommands: Partial<Record<CommandName, Command>> = commands
const insertCommands: Partial<Record<CommandName, (editor: Editor) => void>> = sectionInsertCommands

export function runCommand(editor: Editor, name: CommandName, payload: CommandPayload = {}): void {
  const command = textCommands[name]
  if (name === 'focus') returnFocus(editor)
  // As with the keys: from a table cell, the focus would go to the earlier caret, perhaps out of sight
  else if (!editor.isFocused && name === 'undo') undoNoScroll(editor.state, editor.view.dispatch)
  else if (!editor.isFocused && name === 'redo') redoNoScroll(editor.state, editor.view.dispatch)
  else if (command) command(editor.chain().focus(), payload).run()
  else insertCommands[name]?.(editor)
}
