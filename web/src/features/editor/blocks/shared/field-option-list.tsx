import type { Editor } from '@tiptap/core'
import type { PluginKey } from '@tiptap/pm/state'
import { useEditorValue } from '../../node-views/use-editor-value'
import { OptionListPopup, usePressOutsideList, type OptionListPopupProps } from '../../popups'
import { sendRequest, type FieldState } from './field-suggestions'
import { findViewNode, type NodePlace } from './view-node'

/** The plugin's state while the editor has the focus and the caret's field lies inside this view's node. */
export function useFieldState<State extends FieldState<unknown>>(place: NodePlace, key: PluginKey<State>) {
  const { editor } = place
  return useEditorValue(editor, () => {
    const state = editor.isFocused && editor.isEditable ? key.getState(editor.state) : undefined
    if (state?.fieldPos === undefined) return undefined
    const own = findViewNode(place)
    return own && state.fieldPos > own.pos && state.fieldPos < own.pos + own.node.nodeSize ? state : undefined
  })
}

/**
 * A ref to the element of the node at `pos`, looked up when it is read, since the editor may re-render it.
 */
export const nodeElementRef = (editor: Editor, pos: number | undefined) => ({
  get current() {
    const element = pos === undefined || editor.isDestroyed ? null : editor.view.nodeDOM(pos)
    return element instanceof HTMLElement ? element : null
  },
})

interface FieldOptionListProps extends Omit<
  OptionListPopupProps,
  'anchorRef' | 'index' | 'onHover' | 'onDismiss'
> {
  editor: Editor
  pluginKey: PluginKey
  state: FieldState<unknown>
}

export function FieldOptionList({ editor, pluginKey, state, ...list }: FieldOptionListProps) {
  const anchorRef = nodeElementRef(editor, state.fieldPos)
  const hide = () => sendRequest(editor.view, pluginKey, { type: 'hide' })
  usePressOutsideList(true, () => anchorRef.current, hide)
  return <OptionListPopup {...list} anchorRef={anchorRef} index={state.index} onDismiss={hide} />
}

export const typedItem = (text: string) => ({ key: 'typed', label: text, typed: true })
