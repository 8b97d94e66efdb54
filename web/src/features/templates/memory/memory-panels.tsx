/*
 * Lays out the two tabs: a control for adding a line, then the existing lines with their count
 * against the cap. Both panels get the lines as props and write through useMemoryLineActions,
 * which updates the cache those props come from, so an added line appears without local state
 * here. The caps act at different points: a full profile blocks opening the editor, while a full
 * template blocks saving, because the template is chosen inside the open editor.
 */
import { Plus } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { Button, Hint, OptionSelect } from '@/core/ui'
import { useAllTemplates } from '../use-all-templates'
import type { MemoryLine } from './memory-api'
import { MemoryLineEditor, useLineEditor } from './memory-line-editor'
import { MemoryLineList } from './memory-line-list'
import { capText, MEMORY_CAPS, type MemoryScopeGroup } from './memory-rules'
import { useMemoryLineActions, type MemoryLineActions } from './use-memory-lines'

/**
 * With 29 lines one more can be added; from 30 on the button is disabled and its tooltip gives the
 * reason.
 */
export function ProfileMemoryPanel({ lines }: { lines: MemoryLine[] }) {
  const actions = useMemoryLineActions('profile')
  return (
    <div className="space-y-3">
      <GroupHeading name="Profile" count={lines.length} cap={MEMORY_CAPS.profile} />
      <AddMemoryControl
        onAdd={actions.handleAdd}
        blockedReason={lines.length >= MEMORY_CAPS.profile ? capText('profile') : undefined}
      />
      {lines.length ? <MemoryLineList lines={lines} actions={actions} /> : <NoMemories />}
    </div>
  )
}

export function TemplateMemoryPanel({ groups }: { groups: MemoryScopeGroup[] }) {
  // Held here and not in the picker, which unmounts with the editor: the choice survives closing,
  // and the cap check can read it.
  const [templateId, setTemplateId] = useState<string>()
  // `templateId` decides where a new line goes. Editing and deleting go by line id, so all the
  // groups below can share these actions.
  const actions = useMemoryLineActions('template', { templateId })
  // A template without lines has no group and counts as 0. The count is also 0 while nothing is
  // chosen, which is why `cannotSave` tests `templateId` separately.
  const chosenCount = groups.find(({ scopeId }) => scopeId === templateId)?.lines.length ?? 0
  const isAtCap = chosenCount >= MEMORY_CAPS.template
  return (
    <div className="space-y-4">
      <AddMemoryControl onAdd={actions.handleAdd} cannotSave={!templateId || isAtCap}>
        <MemoryTemplatePicker value={templateId} onChange={setTemplateId} />
        {isAtCap && <p className="text-xs text-danger">{capText('template')}</p>}
      </AddMemoryControl>
      {!groups.length && <NoMemories />}
      {groups.map((group) => (
        <TemplateMemoryGroup key={group.scopeId} group={group} actions={actions} />
      ))}
    </div>
  )
}

function TemplateMemoryGroup({ group, actions }: { group: MemoryScopeGroup; actions: MemoryLineActions }) {
  const { scopeName, lines } = group
  return (
    <section className="space-y-2">
      <GroupHeading name={scopeName ?? 'Deleted template'} count={lines.length} cap={MEMORY_CAPS.template} />
      <MemoryLineList lines={lines} actions={actions} />
    </section>
  )
}

function MemoryTemplatePicker({
  value,
  onChange,
}: {
  value: string | undefined
  onChange: (id: string) => void
}) {
  // Templates without an id are left out of the options, since a line refers to its template by
  // id.
  const { data: templates, error } = useAllTemplates()
  return (
    <OptionSelect
      aria-label="Template"
      placeholder="Choose a template"
      emptyMessage={error ?? undefined}
      options={templates.filter(({ id }) => id).map(({ id, title }) => ({ id, name: title }))}
      value={value}
      onSelectionChange={onChange}
    />
  )
}

interface AddMemoryControlProps {
  onAdd: (statement: string) => Promise<boolean>
  /** Disables the button, and is its tooltip. */
  blockedReason?: string
  /**
   * Disables saving but leaves the editor open, for a condition that the controls in `children`
   * can lift, such as a template not yet chosen.
   */
  cannotSave?: boolean
  /** Shown above the editor. */
  children?: ReactNode
}

function AddMemoryControl({ onAdd, blockedReason, cannotSave, children }: AddMemoryControlProps) {
  const { isOpen, open, close, openerRef } = useLineEditor()
  if (isOpen)
    return (
      <div className="space-y-2 rounded-lg border bg-sunken p-3">
        {children}
        <MemoryLineEditor saveLabel="Add" disabled={cannotSave} onSave={onAdd} onCancel={close} />
      </div>
    )
  return (
    <Hint text={blockedReason}>
      {/* A disabled button gets no pointer events, so the tooltip is attached to its wrapper. */}
      <div className="w-fit">
        <Button
          variant="outline"
          size="sm"
          className="disabled:pointer-events-none"
          disabled={!!blockedReason}
          ref={openerRef}
          onClick={open}
        >
          <Plus />
          Add memory
        </Button>
      </div>
    </Hint>
  )
}

const GroupHeading = ({ name, count, cap }: { name: string; count: number; cap: number }) => (
  <div className="flex items-baseline justify-between gap-3">
    <h3 className="truncate font-semibold">{name}</h3>
    <span className="shrink-0 text-xs text-ink-soft tabular-nums">{`${count} / ${cap}`}</span>
  </div>
)

const NoMemories = () => (
  <p className="py-10 text-center text-ink-soft">
    Nothing here yet. Scribe will add memories as you work, or add one yourself.
  </p>
)
