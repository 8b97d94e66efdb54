/** `?screen=records-kit`: the small components of the records screens, and their two dialogs. */
import { sleep } from '@common/sleep.ts'
import { Download, FolderPlus, Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Button, toast } from '@/core/ui'
import * as Kit from '@/features/records/kit'
import { Row, Section } from '../layout'
import { SamplePatient } from './sample-patient'

/**
 * Spreading the labels yields pairs of value and label, which the select below takes as objects.
 */
const documentTypes = [...Kit.DOCUMENT_TYPE_LABELS].map(([value, label]) => ({ value, label }))
/**
 * `as const` keeps the names as literal types, so the compiler can check each one against the
 * `variant` it is passed to.
 */
const textVariants = [
  'heading',
  'subheading',
  'body',
  'label',
  'muted',
  'caption',
  'hint',
  'eyebrow',
] as const
/**
 * Months count from zero, so this is 7 January 2025 at local midnight. It was a Tuesday, which
 * matches the "07" and "TUE" written by hand in the sidebar item below.
 */
const sampleDay = new Date(2025, 0, 7).getTime()

/**
 * `SamplePatient` supplies the records context and holds back the whole grid until the sample
 * records were requested, so nothing here mounts before that. The retry returns a promise that
 * settles after 1.5 seconds, long enough to see how the error state looks while it waits. The
 * loading state needs a box of fixed height and therefore takes a row across all three columns.
 */
export const RecordsKitScreen = () => (
  <SamplePatient>
    <div className="grid grid-cols-3 items-start gap-4 p-4">
      <Choosers />
      <Pieces />
      <Dialogs />
      <Section title="Nothing selected">
        <Kit.EmptyState />
      </Section>
      <Section title="No records">
        <Kit.NoRecordsState />
      </Section>
      <Section title="Failed">
        <Kit.TabLoadError onRetry={() => sleep(1500)} />
      </Section>
      <div className="col-span-3 h-80 rounded-lg border bg-surface">
        <Kit.RecordsLoadingState patientName="Ravi Sample" />
      </div>
    </div>
  </SamplePatient>
)

/**
 * Each control gets its value from state here and writes back through its setter, so the choices
 * can really be tried. Both case pickers write the same `caseId`, but the second is given
 * `selected={null}` at all times: a case chosen there shows up in the first picker, while the
 * second keeps its own label.
 */
function Choosers() {
  const [search, setSearch] = useState('')
  const [preset, setPreset] = useState('anytime')
  const [date, setDate] = useState('')
  const [type, setType] = useState<string | null>(null)
  const [tags, setTags] = useState(['cardiology'])
  const [caseId, setCaseId] = useState<string | null>(null)
  // The preset starts at "anytime", which counts as no filter, so the select is marked active only
  // after another preset is chosen.
  return (
    <Section title="Choosing">
      <Kit.SearchInput value={search} onChange={setSearch} />
      <Kit.PresetSelect
        value={preset}
        options={Kit.DATE_PRESETS}
        active={preset !== 'anytime'}
        onChange={setPreset}
      />
      <Kit.DateField label="From" value={date} max={Kit.todayIsoDate()} onChange={setDate} />
      <Kit.SearchSelect value={type} options={documentTypes} onChange={setType} />
      <Kit.MultiSelect
        allowCreate
        max={3}
        value={tags}
        options={['cardiology', 'diabetes']}
        onChange={setTags}
      />
      <Kit.CasePicker selected={caseId} onChange={setCaseId} />
      <Row>
        <Kit.CasePicker selected={null} triggerLabel="Add to a care context" onChange={setCaseId} />
      </Row>
    </Section>
  )
}

function Pieces() {
  // One state serves the two chips and the sidebar item, so selecting one of them deselects the
  // others: after "day" neither chip is active. This relies on `onSelect` passing back the `id` of
  // its item, which is what the comparisons test.
  const [chosen, setChosen] = useState('all')
  return (
    <Section title="Lists and badges">
      <Row>
        <Kit.FilterChip id="all" label="All" count={12} active={chosen === 'all'} onSelect={setChosen} />
        <Kit.FilterChip
          id="labs"
          label="Lab Report"
          count={0}
          active={chosen === 'labs'}
          onSelect={setChosen}
        />
      </Row>
      <Kit.SidebarItem
        id="day"
        dayNumber="07"
        weekday="TUE"
        countLabel="2 records"
        summary="Prescription, Lab Report"
        selected={chosen === 'day'}
        onSelect={setChosen}
      />
      <Row>
        <Kit.DateTile epoch={sampleDay} />
        <Kit.DateTile epoch={sampleDay} sub="month" />
        <Kit.DateTile epoch={0} />
        <Kit.StatusBadge status="high" />
        <Kit.StatusBadge status="low" />
      </Row>
      <Row>
        {['uploading', 'analysing', 'upload_failure', 'smart'].map((variant) => (
          <Kit.Badge key={variant} variant={variant} label="Smart Report" />
        ))}
      </Row>
      <Kit.TruncatedText text="Discharge summary of the laparoscopic appendectomy at Sample Hospital" />
      <Kit.Skeleton variant="list-item" />
      <Row>
        <Kit.Skeleton variant="circle" />
        <Kit.Skeleton variant="text" width={160} />
      </Row>
    </Section>
  )
}

/**
 * The items stand outside the component because none of them needs its state. They differ on
 * purpose in shape: one acts at once, one opens a sub-panel, and one is marked destructive.
 */
const menuItems: Kit.OverflowMenuItem[] = [
  { key: 'edit', label: 'Edit', icon: <Pencil />, onSelect: () => toast.success('Edit') },
  {
    key: 'case',
    label: 'Add to a care context',
    icon: <FolderPlus />,
    // The picker's `onChange` is `close` itself, so picking a case ends the sub-panel and the
    // choice is stored nowhere.
    subPanel: ({ close }) => <Kit.CasePicker mode="inline" selected={null} onChange={close} />,
  },
  { key: 'delete', label: 'Delete', icon: <Trash2 />, destructive: true },
]

function Dialogs() {
  // One value names the open dialog, so the two can not be open together. "delete" and "deleting"
  // render the same modal element, which therefore stays mounted after confirming and sees only
  // its `deleting` prop change.
  const [shown, show] = useState<'upload' | 'delete' | 'deleting' | null>(null)
  const close = () => show(null)
  return (
    <Section title="Buttons, dialogs and text">
      <Row>
        <Kit.IconButton icon={<Download />} label="Download" />
        <Kit.IconButton
          icon={<Download />}
          label="Download"
          sublabel="PDF"
          size="sm"
          tooltip="Saves a copy"
        />
        <Kit.IconButton icon={<Pencil />} label="Edit" variant="ghost" color="muted" tooltip={false} />
        <Kit.OverflowMenu items={menuItems} />
      </Row>
      <Row>
        <Button variant="outline" onClick={() => show('upload')}>
          Upload a record
        </Button>
        <Button variant="outline" onClick={() => show('delete')}>
          Delete a record
        </Button>
      </Row>
      {textVariants.map((variant) => (
        <Kit.Typography key={variant} variant={variant}>
          {variant}
        </Kit.Typography>
      ))}
      {shown === 'upload' && (
        <Kit.SmartUploadModal
          onClose={close}
          onUpload={(requests) =>
            toast.success(`Would upload ${requests.map((one) => one.documentName).join(', ')}`)
          }
        />
      )}
      {(shown === 'delete' || shown === 'deleting') && (
        <Kit.DeleteConfirmModal
          recordLabel="Lab Report"
          patientName="Ravi Sample"
          deleting={shown === 'deleting'}
          onConfirm={() => {
            // Imitates a deletion that takes 1.5 seconds, so that the busy modal can be looked at.
            // No record is touched.
            show('deleting')
            setTimeout(close, 1500)
          }}
          onCancel={close}
        />
      )}
    </Section>
  )
}
