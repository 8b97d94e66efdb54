/*
 * Shows an admission as a block with an advice field, a line of procedure chips and labelled
 * fields, or as Markdown, and reads the edited block back. Each chip carries its procedure's
 * original record as an attribute, so details that are not shown survive the round trip. Advice is
 * stored as a yes or no plus optional words, and its two helper functions translate between that
 * and the single text on screen.
 */
import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { recordOrEmpty, titleCaseKey } from '../../blocks'
import { isHiddenCodeKey, pickHiddenCodeFields, readHiddenFields } from '../../blocks/hidden-code-fields'
import {
  extraEntries,
  extraFields,
  fieldBlock,
  fieldsMarkdown,
  readFields,
  withoutStruckText,
  type Field,
} from '../labelled-fields'
import { childrenOf, nodeText, textBlock, unlessEmpty } from '../nodes'
import { listOrEmpty, textOf, trimmedText } from '../payload'
import type { SectionPayload } from '../section'

export const RECOMMENDED_PROCEDURES_LABEL = 'Recommended procedures'

export const ipAdmissionFieldLabel = titleCaseKey

/**
 * Both names for the advice are listed, so neither turns up again as an extra field.
 */
const ownKeys = ['recommended', 'advised', 'procedures', 'notes']

function yesNoLabel(value: unknown): string {
  if (typeof value !== 'boolean') return ''
  return value ? 'Yes' : 'No'
}

/** Advice that came as free text is shown verbatim. */
function adviceOf({ recommended, advised }: SectionPayload): string {
  // The words in advised win over recommended. With recommended true and advised "if the fever
  // goes on", the latter is shown; the text "True" alone becomes "Yes".
  const text = trimmedText(advised) || trimmedText(recommended)
  return /^(true|false)$/i.test(text) ? yesNoLabel(text.toLowerCase() === 'true') : text
}

/** Only a "yes" recommends admission. `recommended` has no room for other words, so they are added. */
function readAdvice(text: string): SectionPayload {
  // "Yes, if stable" gives true and keeps the words in advised, while a plain "Yes" gives only
  // true. Empty text gives false without advised. Struck text is ignored for the decision but
  // stays in the words.
  const recommended = /^y/i.test(withoutStruckText(text))
  return { recommended, ...(!/^(yes|no)?$/i.test(text) && { advised: text }) }
}

function proceduresOf(payload: SectionPayload) {
  // A bare text is wrapped as a record, so that "Biopsy" and { procedure: "Biopsy" } are handled
  // alike. Entries without a name are dropped.
  return listOrEmpty(payload.procedures)
    .map((entry) => (isRecord(entry) ? entry : { procedure: textOf(entry) }))
    .map((meta: Record<string, unknown>) => ({
      name: trimmedText(meta.procedure),
      procedureId: textOf(meta.procedure_id),
      meta,
    }))
    .filter(({ name }) => name)
}

function fieldsOf(payload: SectionPayload): Field[] {
  return [['notes', trimmedText(payload.notes)], ...extraFields(payload, ownKeys)]
}

export function buildIpAdmissionBlock(payload: SectionPayload): JSONContent {
  const field = ([keyName, text]: Field) => fieldBlock('ipAdmissionField', text, { keyName })
  // The trailing empty chip is where the doctor types the next procedure
  const procedures = [...proceduresOf(payload), { name: '', procedureId: '', meta: {} }]
  // The name becomes the chip's text, and the rest, procedureId and meta, its attributes.
  return {
    type: 'ipAdmission',
    attrs: unlessEmpty('hiddenFields', pickHiddenCodeFields(payload)),
    content: [
      field(['advised', adviceOf(payload)]),
      {
        type: 'ipProcedureLine',
        content: procedures.map(({ name, ...attrs }) => textBlock('ipProcedure', name, attrs)),
      },
      ...fieldsOf(payload).map(field),
    ],
  }
}

export function ipAdmissionPayloadMarkdown(payload: SectionPayload): string {
  const names = proceduresOf(payload).map(({ name }) => name)
  return fieldsMarkdown([
    [ipAdmissionFieldLabel('advised'), adviceOf(payload)],
    [RECOMMENDED_PROCEDURES_LABEL, names.join(', ')],
    ...fieldsOf(payload).map(([key, text]): Field => [ipAdmissionFieldLabel(key), text]),
  ])
}

export function ipProcedureLineMarkdown(line: JSONContent): string {
  // Dropping empty names keeps the trailing empty chip out of the Markdown.
  const names = childrenOf(line, 'ipProcedure').map(nodeText).filter(Boolean)
  return fieldsMarkdown([[RECOMMENDED_PROCEDURES_LABEL, names.join(', ')]])
}

export function readIpAdmissionBlock(block: JSONContent | undefined): SectionPayload {
  const fields = readFields(block, 'ipAdmissionField')
  const line = childrenOf(block, 'ipProcedureLine').at(-1)
  return {
    ...readHiddenFields(block?.attrs),
    ...readAdvice(fields.get('advised') ?? ''),
    procedures: childrenOf(line, 'ipProcedure').flatMap(readIpProcedure),
    notes: fields.get('notes') ?? '',
    ...extraEntries(fields, ownKeys),
  }
}

/** A renamed procedure is no longer the one that the server matched. */
function readIpProcedure(chip: JSONContent): SectionPayload | [] {
  const procedure = nodeText(chip)
  // The empty array makes flatMap skip the chip, so neither the trailing slot nor a cleared chip
  // becomes a procedure.
  if (!procedure) return []
  const meta = recordOrEmpty(chip.attrs?.meta)
  // A chip typed into the empty slot has no earlier name in its meta, so it does not count as
  // renamed.
  const isRenamed = meta.procedure !== undefined && trimmedText(meta.procedure) !== procedure
  const isStale = (key: string) => isHiddenCodeKey(key) || key === 'raw_name' || key === 'match_type'
  // The id is taken from the chip's attribute, and the copy in meta is filtered out below. An id
  // of 7 thus comes back as the text "7", and a renamed procedure has no id at all.
  const procedure_id = isRenamed ? '' : textOf(chip.attrs?.procedureId)
  return {
    ...Object.fromEntries(
      Object.entries(meta).filter(([key]) => key !== 'procedure_id' && !(isRenamed && isStale(key))),
    ),
    procedure,
    ...(procedure_id && { procedure_id }),
  }
}
