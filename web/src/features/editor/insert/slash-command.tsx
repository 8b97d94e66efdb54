/*
 * Opens a menu of insertable items when a slash is typed in ordinary text, and replaces the typed
 * query with the result of the chosen command. The suggestion plugin tracks the query and drives a
 * React list through its start, update, key and exit callbacks. The editor keeps the focus, so key
 * presses reach the list through an imperative handle. A pick travels back through the plugin's
 * `command`, which deletes the query and calls the `exec` option.
 */
import { Extension, type Editor } from '@tiptap/core'
import { PluginKey, type EditorState } from '@tiptap/pm/state'
import { ReactRenderer } from '@tiptap/react'
import { exitSuggestion, Suggestion, type SuggestionProps } from '@tiptap/suggestion'
import { useImperativeHandle, type Ref } from 'react'
import type { ExecCommand } from '../component/commands'
import { selectsClinicalField } from '../editing/clinical-fields'
import { logEditorEvent } from '../editor-events'
import { useEditorValue } from '../node-views/use-editor-value'
import { AnchoredDropdown, INSERT_MENU_HINTS, KeyHintBar } from '../popups'
import { slashMenuRows, type MenuRow } from './catalogue'
import { MenuRows, useListNavigation } from './menu-rows'

/**
 * Shared by the plugin and the dismiss handler, which uses it to end this suggestion.
 */
const slashKey = new PluginKey('slashCommand')

interface SlashCommandOptions {
  /** The editor component's command function. */
  exec: ExecCommand
}

interface ListHandle {
  onKey: (key: string) => boolean
}

interface SlashCommandListProps {
  editor: Editor
  items: MenuRow[]
  command: (item: MenuRow) => void
  ref?: Ref<ListHandle>
}

function SlashCommandList({ editor, items, command, ref }: SlashCommandListProps) {
  const navigation = useListNavigation(items, command)
  // There is no dependency list, so the handle is renewed on every render and `onKey` works with
  // the current rows and highlight.
  useImperativeHandle(ref, () => ({ onKey: navigation.onKey }))
  const focused = useEditorValue(editor, () => editor.isFocused)
  // Looks the element up at each read, because the query's decoration can be redrawn while the
  // user types. The view is not touched once the editor is destroyed.
  const anchorRef = {
    get current() {
      return editor.isDestroyed ? null : editor.view.dom.querySelector('.slash-query')
    },
  }
  return (
    <AnchoredDropdown
      anchorRef={anchorRef}
      open={focused && items.length > 0}
      onDismiss={() => editor.isDestroyed || exitSuggestion(editor.view, slashKey)}
      fitContent
      className="flex flex-col"
    >
      <MenuRows rows={items} navigation={navigation} className="max-h-[min(420px,50vh)] min-w-68" />
      <div className="border-t">
        <KeyHintBar hints={INSERT_MENU_HINTS} />
      </div>
    </AnchoredDropdown>
  )
}

/** Only after a space or at the start of a line of text: "b/l" and "5 ml/h" are not commands. */
function opensMenu(state: EditorState, slashPos: number): boolean {
  const { parent, nodeBefore } = state.doc.resolve(slashPos)
  // The fields of clinical blocks have their own use for Enter
  if (!parent.type.isInGroup('block') || parent.type.spec.code) return false
  // In "Review /" the text before the slash ends in a space, so the menu opens; in "b/l" it is
  // "b", so it does not. With nothing before the slash, or an inline node that is not text, it
  // counts as the start of a line.
  return !nodeBefore?.isText || /\s$/.test(nodeBefore.text!)
}

export const slashCommand = Extension.create<SlashCommandOptions>({
  name: 'slashCommand',
  // Above the lists and other blocks that bind Enter
  priority: 1050,
  addOptions: () => ({ exec: () => {} }),

  addProseMirrorPlugins() {
    const { editor, options } = this
    return [
      Suggestion<MenuRow, MenuRow>({
        editor,
        pluginKey: slashKey,
        char: '/',
        allowedPrefixes: null,
        decorationClass: 'slash-query',
        // As `allowedPrefixes` is null, the plugin accepts a slash after any character, and this
        // check alone decides on the text before it.
        allow: ({ state, range }) => opensMenu(state, range.from),
        // The query is deleted before the command runs. A paragraph that held only the query is
        // then empty, so a new section takes its place instead of going below it.
        command({ range, props: item }) {
          logEditorEvent('slash_command_requested', { command: item.command, item: item.key })
          editor.chain().focus().deleteRange(range).run()
          options.exec(item.command, item.payload)
        },
        render() {
          let list: ReactRenderer<ListHandle, SlashCommandListProps> | undefined
          // A schema does not change during an editor's life, so the names are collected once.
          const nodeTypes = new Set(Object.keys(editor.schema.nodes))
          const propsOf = ({ query, command }: SuggestionProps<MenuRow, MenuRow>) => ({
            editor,
            command,
            items: slashMenuRows(nodeTypes, query, selectsClinicalField(editor.state)),
          })
          return {
            onStart: (props) =>
              void (list = new ReactRenderer(SlashCommandList, { editor, props: propsOf(props) })),
            onUpdate: (props) => list?.updateProps(propsOf(props)),
            // Keys of an input method and keys with Shift stay with the editor, as does any key
            // that the list does not handle. True stops the editor from acting on the key too.
            onKeyDown: ({ event }) => !event.isComposing && !event.shiftKey && !!list?.ref?.onKey(event.key),
            onExit() {
              list?.destroy()
              list = undefined
            },
          }
        },
      }),
    ]
  },
})
