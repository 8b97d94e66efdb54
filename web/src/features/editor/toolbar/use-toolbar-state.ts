import type { Editor } from '@tiptap/core'
import { useEffect, useLayoutEffect, useState, type RefObject } from 'react'
import { CONTROLS } from '../node-views/react-node-view'

const TOGGLES = ['bold', 'italic', 'underline', 'strike', 'bulletList', 'orderedList', 'blockquote']
const LEVEL_WIDTHS = [658, 598, 518, 373]

interface ToolbarState {
  activeCommands: string[]
  /** Table cells hold unformatted text. */
  inTable: boolean
  headingLevel?: number
}

const NOTHING_ACTIVE: ToolbarState = { activeCommands: [], inTable: false }

/** `field` is the element inside the editor that was focused last: the editor's selection does not follow it there. */
function readState(editor: Editor, field: Element | null): ToolbarState {
  if (field?.closest('[data-section-title]')) return { ...NOTHING_ACTIVE, headingLevel: 3 }
  if (field?.closest(CONTROLS))
    return { ...NOTHING_ACTIVE, inTable: field.closest('[data-col-cell]') !== null }
  return {
    activeCommands: TOGGLES.filter((name) => editor.isActive(name)),
    inTable: editor.isActive('tableCell') || editor.isActive('tableHeader'),
    headingLevel: [1, 2, 3].find((level) => editor.isActive('heading', { level })),
  }
}

/** Changes its identity only when something in it has changed. */
export function useToolbarState(editor: Editor | null): ToolbarState {
  const [state, setState] = useState(NOTHING_ACTIVE)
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
