// Items have no ids, and a section never changes while it is shown, so they are keyed by index.
import { Fragment } from 'react'
import type { HistoryGroup, ListEntry, ListPayload, SectionField } from '../../fhir'
import { Tooltip, Typography } from '../../kit'

/**
 * Two columns, with captions of a fixed width on the left; in a narrow container the captions move
 * above their values.
 */
const captionGrid = 'grid grid-cols-1 items-baseline gap-x-3 gap-y-2 @xs:grid-cols-[8.5rem_minmax(0,1fr)]'

/**
 * One list item per entry, with its attributes in a smaller line below. Free text is set lighter
 * than a name, because it can be a whole sentence. An attribute without a label shows just its
 * value.
 */
export const EntryList = ({ entries, isFreeText }: { entries: ListEntry[]; isFreeText?: boolean }) => (
  <ul className="space-y-1.5 wrap-break-word whitespace-pre-line">
    {entries.map(({ name, attributes }, index) => (
      <li key={index}>
        <p className={isFreeText ? 'text-[13px]' : 'font-medium'}>{name}</p>
        <p className="flex flex-wrap gap-x-3 text-xs">
          {attributes.map(({ label, value }, place) => (
            <span key={place}>
              {label && <span className="text-ink-faint">{label} </span>}
              {value}
            </span>
          ))}
        </p>
      </li>
    ))}
  </ul>
)

/**
 * Each group's label is also its React key, so labels must differ within a section.
 */
export const HistoryGroupList = ({ groups }: { groups: HistoryGroup[] }) => (
  <dl className={captionGrid}>
    {groups.map(({ label, free, entries }) => (
      <Fragment key={label}>
        <Typography variant="eyebrow" as="dt">
          {label}
        </Typography>
        <dd>
          <EntryList entries={entries} isFreeText={free} />
        </dd>
      </Fragment>
    ))}
  </dl>
)

/**
 * The hint follows the value in a fainter colour; line breaks in the value are kept.
 */
const FieldValue = ({ value, hint }: SectionField) => (
  <dd className="wrap-break-word whitespace-pre-line">
    {value}
    {hint && <span className="ml-1 text-ink-faint"> {hint}</span>}
  </dd>
)

/**
 * Keyed by label, so it suits sections whose field labels are distinct. The list below is keyed by
 * index and allows the same label twice.
 */
export const FieldList = ({ fields }: { fields: SectionField[] }) => (
  <dl className={captionGrid}>
    {fields.map((field) => (
      <Fragment key={field.label}>
        <Typography variant="eyebrow" as="dt">
          {field.label}
        </Typography>
        <FieldValue {...field} />
      </Fragment>
    ))}
  </dl>
)

export const KeyValueList = ({ fields }: { fields: SectionField[] }) => (
  <dl className="space-y-1.5">
    {fields.map((field, index) => (
      <div key={index}>
        <dt className="text-xs text-ink-faint">{field.label}</dt>
        <FieldValue {...field} />
      </div>
    ))}
  </dl>
)

/**
 * The type of one element of the since array, taken from the payload's type so that the two can't
 * drift apart.
 */
type Since = NonNullable<ListPayload['since']>[number]

/**
 * Leads and since run parallel to items: index 2 of each belongs to the third item. Either array
 * may be missing, and then the item is plain text.
 */
export const ItemList = ({ items, leads, since }: ListPayload) => (
  <ol className="list-decimal space-y-1 pl-7 wrap-break-word whitespace-pre-line marker:text-ink-faint">
    {items.map((item, index) => (
      <LeadListItem key={index} item={item} lead={leads?.[index]} since={since?.[index]} />
    ))}
  </ol>
)

/**
 * Splits an item into its bold lead and the rest, and passes the rest on for the date tooltip.
 */
function LeadListItem({
  item,
  lead,
  since,
}: {
  item: string
  lead: string | null | undefined
  since: Since
}) {
  // A lead counts only when the item starts with it, so the text never changes. "Fever for 3 days"
  // with the lead "Fever" gives a bold "Fever" and the rest " for 3 days"; with any other lead the
  // whole item is the rest.
  const bold = lead && item.startsWith(lead) ? lead : ''
  return (
    <li>
      {bold && <b className="font-semibold">{bold}</b>}
      <SinceText text={item.slice(bold.length)} since={since} />
    </li>
  )
}

/** Shows the date behind a duration such as "3 days" as its tooltip. */
function SinceText({ text, since }: { text: string; since: Since }) {
  // Finds where the duration stands: "3 days" in " for 3 days" is at 5, so " for " comes before
  // the tooltip and nothing after it. When the label is the date itself the tooltip would only
  // repeat it, so the search is skipped.
  const start = since && since.label !== since.date ? text.indexOf(since.label) : -1
  // Also covers a label that isn't in the text, for instance because it lies in the bold lead.
  if (!since || start < 0) return text
  return (
    <>
      {text.slice(0, start)}
      <Tooltip content={since.date}>{since.label}</Tooltip>
      {text.slice(start + since.label.length)}
    </>
  )
}
