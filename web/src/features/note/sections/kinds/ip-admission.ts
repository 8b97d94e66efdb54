import type { JSONContent } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { titleCaseKey } from '../../blocks'
import { pickHiddenCodeFields } from '../../blocks/hidden-code-fields'
import { fieldsMarkdown, furtherFields, type Field } from '../labelled-fields'
import { childrenOf, nodeText, textBlock, unlessEmpty } from '../nodes'
import { listOrEmpty, textOf, trimmedText } from '../payload'
import type { SectionPayload } from '../section'

export const RECOMMENDED_PROCEDURES_LABEL = 'Recommended procedures'

export const ipAdmissionFieldLabel = titleCaseKey

function yesNoLabel(value: unknown): string {
  if (typeof value !== 'boolean') return ''
  return value ? 'Yes' : 'No'
}

/** Advice that came in words is shown in those words. */
function adviceOf({ recommended }: SectionPayload): string {
  const text = trimmedText(recommended)
  return /^(true|false)$/i.test(text) ? yesNoLabel(text.toLowerCase() === 'true') : text
}

function proceduresOf(payload: SectionPayload) {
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
  return [
    ['notes', trimmedText(payload.notes)],
    ...furtherFields(payload, ['recommended', 'procedures', 'notes']),
  ]
}

export function buildIpAdmissionBlock(payload: SectionPayload): JSONContent {
  const field = ([keyName, text]: Field) => textBlock('ipAdmissionField', text, { keyName })
  // The empty one at the end is where the doctor types the next
  const procedures = [...proceduresOf(payload), { name: '', procedureId: '', meta: {} }]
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
  const names = childrenOf(line, 'ipProcedure').map(nodeText).filter(Boolean)
  return fieldsMarkdown([[RECOMMENDED_PROCEDURES_LABEL, names.join(', ')]])
}
