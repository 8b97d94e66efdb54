// JSON Pointers into a section's payload. They are untrusted, so they resolve own properties only.

import { isRecord } from '@common/is-record.ts'
import { cellText } from '@/features/note/blocks'
import type { SectionPayload } from '@/features/note/sections'
import { withoutStrength } from '../../suggestions'
import { parseIndexToken, refuse, type PatchOp } from './ops'

export function readPointer(root: unknown, tokens: readonly string[]): unknown {
  return tokens.reduce((value, token): unknown => {
    if (Array.isArray(value)) return /^\d+$/.test(token) ? value[Number(token)] : undefined
    return isRecord(value) && Object.hasOwn(value, token) ? value[token] : undefined
  }, root)
}

/** With "5 mg" replaced by "10 mg", "25 mg" would become "210 mg". */
const cutsNumber = (text: string, words: string, at: number) =>
  (/^\d/.test(words) && /\d[.,]?$/.test(text.slice(Math.max(0, at - 2), at))) ||
  (/\d$/.test(words) && /^[.,]?\d/.test(text.slice(at + words.length, at + words.length + 2)))

/** Overlapping matches count too, but none that begins or ends inside a number. */
export function occurrencesOf(text: string, words: string): number[] {
  const found: number[] = []
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1))
    if (!cutsNumber(text, words, at)) found.push(at)
  return found
}

export const splice = (text: string, at: number, length: number, replacement: string) =>
  text.slice(0, at) + replacement + text.slice(at + length)

/** Applies a str_replace whose search text occurs exactly once. */
export function replaceOnce(text: unknown, op: PatchOp): string {
  if (typeof text !== 'string') refuse(op, 'str_replace needs a path to a string value')
  if (typeof op.old !== 'string' || !op.old || typeof op.new !== 'string')
    refuse(op, 'str_replace needs a non-empty old and a new string')
  const [at, second] = occurrencesOf(text, op.old)
  if (at === undefined) refuse(op, `old was not found at ${op.path}`)
  if (second !== undefined) refuse(op, `old occurs more than once at ${op.path}; quote more words`)
  return splice(text, at, op.old.length, op.new)
}

/** The agent may send only the members that change. An entry of another name keeps nothing of the old one. */
function withOldFields(old: unknown, value: unknown): unknown {
  if (!isRecord(old) || !isRecord(value)) return value
  const nameIn = (entry: Record<string, unknown>) =>
    withoutStrength(cellText(entry.condition ?? entry.diagnosis ?? entry.key))
  return nameIn({ ...old, ...value }) === nameIn(old) ? { ...old, ...value } : value
}

/** Applies an add, replace or remove to a copy of the payload. */
export function applyPayloadPatch(
  payload: SectionPayload,
  tokens: readonly string[],
  op: PatchOp,
): SectionPayload {
  const key = tokens.at(-1)
  if (key === undefined) {
    if (op.op === 'replace' && isRecord(op.value)) return withOldFields(payload, op.value) as SectionPayload
    refuse(op, 'the whole payload can only be replaced with an object')
  }
  const copy = structuredClone(payload)
  const parent = tokens.includes('__proto__') ? undefined : readPointer(copy, tokens.slice(0, -1))

  if (Array.isArray(parent)) {
    const at = key === '-' ? parent.length : parseIndexToken(op, key, 'the array index')
    if (op.op === 'add' && at > parent.length) refuse(op, `index ${at} is past the end of ${op.path}`)
    if (op.op !== 'add' && at >= parent.length) refuse(op, `there is no item ${at} at ${op.path}`)
    if (op.op === 'replace') parent[at] = withOldFields(parent[at], op.value)
    else if (op.op === 'add') parent.splice(at, 0, op.value)
    else parent.splice(at, 1)
    return copy
  }
  if (!isRecord(parent) || (op.op !== 'add' && !Object.hasOwn(parent, key)))
    refuse(op, `path not found: ${op.path}`)
  if (op.op === 'remove') delete parent[key]
  else parent[key] = op.value
  return copy
}
