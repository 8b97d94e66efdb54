/*
 * Watches the caret in a follow-up's interval field and, when the caret goes, counts the row's
 * date again from the interval. The plugin state remembers the text found on arrival and falls
 * back to undefined once the caret is elsewhere or the editor loses focus. That undefined is the
 * signal for `appendTransaction` to compare the remembered text with the present one and write the
 * new date.
 */
import { Extension } from '@tiptap/core'
import { Plugin, PluginKey, type EditorState } from '@tiptap/pm/state'
import { isoForChangedInterval, parseIsoDate } from '@/features/note/blocks'
import { applyFollowUpDate, followUpFieldAt, isoDateOf } from './fields'

/** The text of the interval that the caret is in, as it was when the caret came. */
const key = new PluginKey<string | undefined>('followUpIntervalSync')

function intervalAt({ selection }: EditorState) {
  const context = followUpFieldAt(selection.$from)
  return context?.field === 'interval' ? context : undefined
}

/** Counts the date anew when the caret has left a changed interval. */
function countAnew(before: EditorState, { doc, tr }: EditorState) {
  const rowPos = intervalAt(before)?.rowPos
  const row = rowPos === undefined ? null : doc.nodeAt(rowPos)
  // The position comes from the state before, so the row may be gone by now.
  if (rowPos === undefined || row?.type.name !== 'followUpDateRow') return null
  const [isoDate, text] = [isoDateOf(row), row.lastChild!.textContent]
  const counted = isoForChangedInterval(isoDate, key.getState(before) ?? text, text)
  const isInWords = !isoDate && row.firstChild!.content.size > 0
  if (counted === isoDate || isInWords) return null
  // What follows the first comma is dropped: "After 2 weeks, fasting" passes on "After 2 weeks".
  applyFollowUpDate(tr, rowPos, parseIsoDate(counted)!, text.split(',')[0]!)
  return tr
}

export const followUpIntervalSync = Extension.create({
  name: 'followUpIntervalSync',
  addProseMirrorPlugins: () => [
    new Plugin<string | undefined>({
      key,
      state: {
        init: () => undefined,
        apply(tr, text, before, state) {
          const interval = intervalAt(state)
          if (!interval || tr.getMeta(key)) return undefined
          // After a blur the state is undefined though the caret stayed, so the text from before
          // this transaction is taken, not the text it has just changed.
          return text ?? (intervalAt(before) ?? interval).fieldNode.textContent
        },
      },
      appendTransaction: (_, before, state) =>
        key.getState(state) === undefined ? countAnew(before, state) : null,
      props: {
        handleDOMEvents: {
          blur(view) {
            // Not if another window has come to the front
            if (intervalAt(view.state) && document.hasFocus())
              view.dispatch(view.state.tr.setMeta(key, 'left'))
          },
        },
      },
    }),
  ],
})
