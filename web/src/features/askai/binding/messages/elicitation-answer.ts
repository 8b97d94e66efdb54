import type { ElicitationEntry, Fields } from '../store/types'

export interface ElicitationAnswer {
  message?: string
  /** The option that the user picked. */
  selectedComponent?: Fields
  /** Asks for the one-time password again instead of answering. */
  resend?: boolean
}

const hasValue = (value: unknown) => value !== undefined && value !== null && value !== ''

export const fieldsWithoutValue = (names: string[], values: Fields) =>
  names.filter((name) => !hasValue(values[name]))

/** The fields that the user is being asked for. */
export const openFieldsOf = ({ toolSelectionNames, required = [], server_input = {} }: ElicitationEntry) =>
  toolSelectionNames?.length ? toolSelectionNames : fieldsWithoutValue(required, server_input)

/** The values of these names, skipping undefined ones. */
export const pickDefined = (names: string[], valueOf: (name: string) => unknown): Fields =>
  Object.fromEntries(
    names.map((name) => [name, valueOf(name)] as const).filter(([, value]) => value !== undefined),
  )

/** The parameters of the tool call that answers an elicitation: what was gathered before, and the new answer. */
export function toolParamsOf(
  entry: ElicitationEntry,
  { message, selectedComponent, resend }: ElicitationAnswer,
): Fields {
  const { server_input: gathered = {}, mcp_meta_fields: metaNames = [], required } = entry
  const fields = openFieldsOf(entry)
  const typed = fields.length === 1 ? message : undefined
  const answers = pickDefined(fields, (name) => (selectedComponent ? selectedComponent[name] : typed))
  const isPlainField = (name: string) => !metaNames.includes(name)

  const meta = pickDefined(metaNames, (name) =>
    fields.includes(name) ? answers[name] : (gathered[name] ?? undefined),
  )
  if (resend && metaNames.length > 0) meta['is_resend'] = true
  const carried = Object.keys(gathered).filter(
    (name) => isPlainField(name) && hasValue(gathered[name]) && (resend || required?.includes(name)),
  )
  const given = resend ? [] : (required ?? fields).filter(isPlainField)
  return {
    ...pickDefined(carried, (name) => gathered[name]),
    ...pickDefined(given, (name) => answers[name] ?? selectedComponent?.[name]),
    ...(Object.keys(meta).length > 0 && { mcp_meta_fields: meta }),
  }
}
