/*
 * Shows a follow-up as a block with a date row and labelled fields, or as Markdown, and reads the
 * edited block back. Both outputs start from shownFollowUp, which decides whether the date can be
 * read and which time counts. The machine-readable date travels in the date row's attribute, next
 * to the text that is shown.
 */
import type { JSONContent } from '@tiptap/core'
import {
  combineDateAndTime,
  formatShortDate,
  formatTime12h,
  hasTimePart,
  isoFromGeneratedDate,
  parseIsoDate,
  titleCaseKey,
} from '../../blocks'
import { pickHiddenCodeFields, readHiddenFields } from '../../blocks/hidden-code-fields'
import {
  extraEntries,
  extraFields,
  fieldBlock,
  fieldsMarkdown,
  readFields,
  type Field,
} from '../labelled-fields'
import { nodeText, textBlock, unlessEmpty } from '../nodes'
import { trimmedText } from '../payload'
import type { SectionPayload } from '../section'

export const FOLLOW_UP_DATE_LABEL = 'Follow-up date'

export const followUpFieldLabel = titleCaseKey

/**
 * These keys have a place of their own, so both directions leave them out of the extra fields.
 */
const ownKeys = ['date', 'interval', 'notes', 'time']

/**
 * With "after Diwali" and "3 weeks" this gives "after Diwali (3 weeks)". If both texts are equal,
 * or one is empty, a single text is shown.
 */
const dateLine = (date: string, interval: string) =>
  date && interval && date !== interval ? `${date} (${interval})` : date || interval

/** Without a date that can be read, all that is known is one text. */
function shownFollowUp(payload: SectionPayload) {
  const text = trimmedText(payload.date)
  const isoDate = isoFromGeneratedDate(text)
  const date = parseIsoDate(isoDate)
  const interval = trimmedText(payload.interval)
  // A time inside the date beats the separate one: 2025-03-04T00:05:00 with the time "noon" shows
  // 12:05 AM.
  const time = date && hasTimePart(isoDate) ? formatTime12h(date) : trimmedText(payload.time)
  const fields: Field[] = [['notes', trimmedText(payload.notes)], ...extraFields(payload, ownKeys)]
  // Put in front so that the time stands before the notes. Unlike the notes, it gets no field when
  // empty.
  if (time) fields.unshift(['time', time])
  return date
    ? { isoDate, dateText: formatShortDate(date), interval, fields }
    : { isoDate: '', dateText: dateLine(text, interval), interval: '', fields }
}

export function buildFollowUpBlock(payload: SectionPayload): JSONContent {
  const { isoDate, dateText, interval, fields } = shownFollowUp(payload)
  return {
    type: 'followUp',
    attrs: unlessEmpty('hiddenFields', pickHiddenCodeFields(payload)),
    content: [
      {
        type: 'followUpDateRow',
        attrs: { isoDate },
        content: [textBlock('followUpDateText', dateText), textBlock('followUpInterval', interval)],
      },
      ...fields.map(([keyName, text]) => fieldBlock('followUpField', text, { keyName })),
    ],
  }
}

export function followUpPayloadMarkdown(payload: SectionPayload): string {
  const { dateText, interval, fields } = shownFollowUp(payload)
  return fieldsMarkdown([
    [FOLLOW_UP_DATE_LABEL, dateLine(dateText, interval)],
    ...fields.map(([key, text]): Field => [followUpFieldLabel(key), text]),
  ])
}

export function followUpDateRowMarkdown({ content }: JSONContent): string {
  return fieldsMarkdown([[FOLLOW_UP_DATE_LABEL, dateLine(nodeText(content?.[0]), nodeText(content?.[1]))]])
}

export function readFollowUpBlock(block: JSONContent | undefined): SectionPayload {
  const row = block?.content?.[0]
  // The date comes from the attribute and not from the visible text, which counts only if there is
  // no date.
  const isoDate = isoFromGeneratedDate(trimmedText(row?.attrs?.isoDate))
  const dateText = nodeText(row?.content?.[0])
  const interval = nodeText(row?.content?.[1])
  const fields = readFields(block, 'followUpField')
  const { date, unparsedTime } = combineDateAndTime(isoDate, fields.get('time') ?? '')
  // Without a date, the whole shown text goes into the interval. Building the block again then
  // shows the same text, as dateLine returns the interval alone. A time is returned separately
  // only if it could not be merged into the date.
  return {
    ...readHiddenFields(block?.attrs),
    date,
    interval: date ? interval : dateLine(dateText, interval),
    notes: fields.get('notes') ?? '',
    ...(unparsedTime && { time: unparsedTime }),
    ...extraEntries(fields, ownKeys),
  }
}
