/*
 * Ties a component to a value computed from the editor: the selector runs in each render and again
 * on the named events, and only a result that differs by `Object.is` renders anew. A selector that
 * builds a new object each time would therefore re-render on every event.
 */
import type { Editor } from '@tiptap/core'
import { useEffect, useLayoutEffect, useReducer, useRef } from 'react'

type EditorEvent = 'transaction' | 'update' | 'selectionUpdate' | 'focus' | 'blur'

/** Re-renders when the selected value has changed after one of the events. */
export function useEditorValue<Value>(
  editor: Editor,
  selector: () => Value,
  events: readonly EditorEvent[] = ['transaction'],
): Value {
  const value = selector()
  const [, rerender] = useReducer((count: number) => count + 1, 0)
  const rendered = useRef({ selector, value })
  // Runs after every commit, so `check` compares with the latest selector without subscribing
  // again.
  useLayoutEffect(() => {
    rendered.current = { selector, value }
  })

  // A string compares by content, so an inline array does not resubscribe on each render.
  const eventNames = events.join()
  useEffect(() => {
    const names = eventNames.split(',') as EditorEvent[]
    const check = () => {
      if (!editor.isDestroyed && !Object.is(rendered.current.selector(), rendered.current.value)) rerender()
    }
    // The value may have changed between the render and this effect
    check()
    for (const name of names) editor.on(name, check)
    return () => {
      for (const name of names) editor.off(name, check)
    }
  }, [editor, eventNames])
  return value
}

export function useEditorEditable(editor: Editor): boolean {
  return useEditorValue(editor, () => editor.isEditable, ['transaction', 'update'])
}
