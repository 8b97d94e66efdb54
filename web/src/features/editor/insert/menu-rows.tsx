/*
 * Holds the keyboard and pointer behaviour of a menu list apart from the popup around it. A menu
 * calls the hook with its rows, forwards key presses to `onKey`, and hands the returned object to
 * the list component, which draws the highlight and reports hovers and clicks back through it. DOM
 * focus need not be in the list, so a search field or the editor can keep it.
 */
import { Fragment, useEffect, useRef, useState } from 'react'
import { showCurrentRow, useMeantMove } from '@/core/input'
import { cn } from '@/core/ui'
import { keepFocus } from '../blocks/shared/form-block'
import { arrowStep, wrapAround } from '../blocks/shared/list-keys'
import type { MenuRow } from './catalogue'

/** The highlight resets whenever `rows` changes identity. */
export function useListNavigation(rows: readonly MenuRow[], onPick: (row: MenuRow) => void) {
  // The index is stored with the rows it belongs to. When other rows arrive, the comparison below
  // fails and the index is 0 in that same render, with no effect needed to reset it.
  const [highlight, setHighlight] = useState({ rows, index: 0 })
  const index = highlight.rows === rows ? highlight.index : 0
  const setIndex = (to: number) => setHighlight({ rows, index: to })
  // Does nothing when there is no row at that index.
  const pick = (at: number) => rows[at] && onPick(rows[at])

  /** True when the key was handled. */
  function onKey(key: string): boolean {
    const step = arrowStep(key)
    // False leaves the key to the caller, as for Enter when no rows match.
    if (!rows.length || !(step || key === 'Enter')) return false
    // With two rows, a step of -1 from index 0 goes to index 1.
    if (step) setIndex(wrapAround(index + step, rows.length))
    else pick(index)
    return true
  }
  return { index, setIndex, pick, onKey }
}

interface MenuRowsProps {
  rows: readonly MenuRow[]
  /**
   * Must come from a hook call with the same `rows`, or the highlight and the picks would refer to
   * another list.
   */
  navigation: ReturnType<typeof useListNavigation>
  className: string
}

export function MenuRows({ rows, navigation: { index, setIndex, pick }, className }: MenuRowsProps) {
  const listRef = useRef<HTMLDivElement>(null)
  const isMeantMove = useMeantMove()
  // Runs after rendering, when the attribute already marks the new row. It depends on `rows` too,
  // because the index can stay 0 while the list changes.
  useEffect(() => {
    if (rows[index]) showCurrentRow(listRef.current?.querySelector('[data-selected="true"]'))
  }, [index, rows])

  return (
    <div
      ref={listRef}
      role="listbox"
      aria-label="Insert"
      tabIndex={-1}
      className={cn(
        'min-h-0 scroll-py-7 overflow-y-auto overscroll-contain p-1 [scrollbar-width:none]',
        className,
      )}
      onMouseDown={keepFocus}
    >
      {rows.map(({ key, title, description, group, icon: Icon }, at) => (
        <Fragment key={key}>
          {group && group !== rows[at - 1]?.group && (
            <div className="px-2 pt-1.5 pb-0.5 text-[11px] font-semibold tracking-wide text-ink-faint uppercase">
              {group}
            </div>
          )}
          <button
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={at === index}
            data-selected={at === index}
            className="flex h-10 w-full items-center gap-2.5 rounded-sm px-2 text-left data-[selected=true]:bg-ink/10"
            onMouseMove={() => at !== index && isMeantMove() && setIndex(at)}
            onClick={() => pick(at)}
          >
            <span className="grid size-7 shrink-0 place-items-center rounded-sm border bg-surface text-ink-soft">
              <Icon className="size-4" />
            </span>
            <span className="min-w-0">
              <span className="block truncate text-[13px] leading-4.5 font-medium">{title}</span>
              <span className="block truncate text-xs text-ink-soft">{description}</span>
            </span>
          </button>
        </Fragment>
      ))}
    </div>
  )
}
