/*
 * Lays out the formatting toolbar of the note editor and moves controls into menus as it narrows.
 * `useToolbarState` tells what the selection has and allows, and `useCollapseLevel` turns the
 * toolbar's width into a level from 0 to 4. Commands pass through one `exec` wrapper, which logs
 * them and hands them to the caller's function. The sections and blocks on offer depend on the
 * editor's schema, while the other items are fixed when the module loads.
 */
import type { Editor } from '@tiptap/core'
import { Ellipsis, Type } from 'lucide-react'
import { memo, useCallback, useMemo, useRef } from 'react'
import type { ExecCommand } from '../component/commands'
import { logEditorEvent } from '../editor-events'
import { FavouriteNoteStar, type FavouriteNoteStarProps } from '../favourites/favourite-note-star'
import { AddSectionMenu } from '../insert/add-section-menu'
import { buildMenuCatalogue, SLASH_MENU_ITEMS, type MenuItem } from '../insert/catalogue'
import { ToolbarButton, ToolbarDivider, ToolbarMenu } from './controls'
import { useCollapseLevel, useToolbarState } from './use-toolbar-state'

interface NoteEditorToolbarProps {
  editor: Editor | null
  exec: ExecCommand
  /** A press began on the toolbar or in one of its menus. */
  onPress: () => void
  favouriteNote?: FavouriteNoteStarProps
}

/**
 * Keeps the order of the keys. A key without a match yields an empty array, which `flatMap` drops,
 * so its control goes missing without an error.
 */
const items = (...keys: string[]) =>
  keys.flatMap((key) => SLASH_MENU_ITEMS.find((item) => item.key === key) ?? [])

const marks = items('bold', 'italic', 'underline')
const strike = items('strike')
const textStyles = items('paragraph', 'heading1', 'heading2', 'heading3')
const lists = items('bulletList', 'orderedList')
const history = items('undo', 'redo')

export const NoteEditorToolbar = memo(function NoteEditorToolbar(props: NoteEditorToolbarProps) {
  const { editor, exec: execQuietly, onPress, favouriteNote } = props
  const ref = useRef<HTMLDivElement>(null)
  const level = useCollapseLevel(ref)
  const { activeCommands, isPlain, isField, headingLevel } = useToolbarState(editor)
  const catalogue = useMemo(
    () => buildMenuCatalogue(new Set(Object.keys(editor?.schema.nodes ?? {}))),
    [editor],
  )

  // Stays the same function until the caller passes another, so the memoised buttons aren't
  // redrawn at every change of the selection.
  const exec = useCallback<ExecCommand>(
    (command, payload) => {
      // A closing menu sends `focus` by itself, so it isn't logged as something the user
      // requested.
      if (command !== 'focus') logEditorEvent('toolbar_command_requested', { command, ...payload })
      execQuietly(command, payload)
    },
    [execQuietly],
  )
  // An item's command, not its key, is looked up among the active names, so those two must be
  // spelt alike.
  const toggles = (items: MenuItem[], disabled = false) =>
    items.map((item) => (
      <ToolbarButton
        key={item.key}
        item={item}
        exec={exec}
        active={activeCommands.includes(item.command)}
        disabled={disabled}
      />
    ))
  // Level 1 moves the lists into Insert, 2 turns the style name into an icon, 3 moves the marks
  // and strike into the style menu, and 4 puts undo and redo under More. A toolbar 560 pixels wide
  // is at level 2: below 598, but at least 518. From level 3 the style menu must open inside a
  // field too, because it holds the marks there; just its paragraph and heading items are
  // disabled.
  const showsMarks = level <= 2

  return (
    <div
      ref={ref}
      role="toolbar"
      aria-label="Formatting"
      data-sticky-header
      data-no-print
      className="sticky top-0 z-20 flex h-10 items-center gap-2 border-b bg-surface px-3"
      onPointerDown={onPress}
    >
      <div className="flex min-w-0 flex-1 items-center gap-0.5 overflow-x-auto [scrollbar-width:none]">
        {showsMarks && toggles(marks, isPlain)}
        {showsMarks && <ToolbarDivider />}
        <ToolbarMenu
          label="Text style"
          showTooltip
          {...(level <= 1
            ? { text: headingLevel ? `Heading ${headingLevel}` : 'Normal text', className: 'w-28' }
            : { icon: <Type /> })}
          groups={[
            { items: showsMarks ? [] : [...marks, ...strike] },
            { items: textStyles, hideIcons: true, disabled: isField },
          ]}
          exec={exec}
          disabled={isPlain || (isField && showsMarks)}
        />
        <ToolbarDivider />
        {level === 0 && toggles(lists, isField)}
        {showsMarks && toggles(strike, isPlain)}
        {showsMarks && <ToolbarDivider />}
        <ToolbarMenu
          label="Insert"
          groups={[
            { items: catalogue.insertSections },
            { items: [...(level === 0 ? [] : lists), ...catalogue.insertBlocks], disabled: isField },
          ]}
          exec={exec}
        />
        {catalogue.sections.length > 0 && (
          <AddSectionMenu sections={catalogue.sections} onExecCommand={exec} />
        )}
        <ToolbarDivider />
        {level <= 3 ? (
          <div data-repeats className="contents">
            {history.map((item) => (
              <ToolbarButton key={item.key} item={item} exec={exec} />
            ))}
          </div>
        ) : (
          <ToolbarMenu
            label="More"
            showTooltip
            icon={<Ellipsis />}
            align="end"
            groups={[{ items: history }]}
            exec={exec}
          />
        )}
      </div>
      {favouriteNote && <FavouriteNoteStar {...favouriteNote} />}
    </div>
  )
})
