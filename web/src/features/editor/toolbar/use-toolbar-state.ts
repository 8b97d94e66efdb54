import type { Editor } from '@tiptap/core'
import { useEffect, useLayoutEffect, useState, type RefObject } from 'react'
import { selectsClinicalField } from '../editing/clinical-fields'
import { CONTROLS } from '../node-views/react-node-view'

const TOGGLES = ['bold', 'italic', 'underline', 'strike', 'bulletList', 'orderedList', 'blockquote']
const LEVEL_WIDTHS = [658, 598, 518, 373]

interface ToolbarState {
  activeCommands: string[]
  /** Table cells and other controls hold unformatted text. */
  isPlain: boolean
  /** Headings, lists and separators belong between the fields. */
  isField: boolean
  headingLevel?: number
}

const IN_TEXT: ToolbarState = { activeCommands: [], isPlain: false, isField: false }
const IN_CONTROL: ToolbarState = { activeCommands: [], isPlain: true, isField: true }

/** `field` is the element inside the editor that was focused last: the editor's selection does not follow it there. */
function readState(editor: Editor, field: Element | null): ToolbarState {
  if (field?.closest('[data-section-title]')) return { ...IN_CONTROL, headingLevel: 3 }
  if (field?.closest(CONTROLS)) return IN_CONTROL
  const { parent } = editor.state.selection.$from
  return {
    activeCommands: TOGGLES.filter((name) => editor.isActive(name)),
    isPlain:
      editor.isActive('tableCell') ||
      editor.isActive('tableHeader') ||
      (parent.isTextblock && !parent.type.allowsMarkType(editor.schema.marks.bold!)),
    isField: selectsClinicalField(editor.state),
    headingLevel: [1, 2, 3].find((level) => editor.isActive('heading', { level })),
  }
}

/** Changes its identity only when something in it has changed. */
export function useToolbarState(editor: Editor | null): ToolbarState {
  const [state, setState] = useState(IN_TEXT)
  useEffect(() => {
    if (!editor || editor.isDestroyed) return undefined
    const { dom } = editor.view
    let field: Element | null = null
    let shown = ''
    const update = () => {
      const next = readState(editor, field?.isConnected ? field : null)
      if (JSON.stringify(next) === shown) return
      shown = JSON.stringify(next)
      setState(next)
    }
    const onFocus = ({ target }: Event) => {
      field = target instanceof Element ? target : null
      update()
    }
    editor.on('transaction', update)
    dom.addEventListener('focusin', onFocus)
    return () => {
      editor.off('transaction', update)
      dom.removeEventListener('focusin', onFocus)
    }
  }, [editor])
  return state
}

/** 0 shows every control, 4 the fewest. */
function collapseLevelOf(width: number): number {
  const level = LEVEL_WIDTHS.findIndex((least) => width >= least)
  return level < 0 ? LEVEL_WIDTHS.length : level
}

export function useCollapseLevel(ref: RefObject<HTMLElement | null>): number {
  const [level, setLevel] = useState(0)
  useLayoutEffect(() => {
    const element = ref.current!
    // A hidden tab has no width, and keeps its level
    const measure = () => element.offsetWidth > 0 && setLevel(collapseLevelOf(element.offsetWidth))
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [ref])
  return level
}
