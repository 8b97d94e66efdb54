import type { NoteSection, SectionPayload } from '@/features/note/sections'
import { invalidPatch } from '../../suggestions'
import type { PATCH_OPS } from '../schemas'

/** An operation of the agent's patch. Only `op` and `path` have been checked. */
export interface PatchOp extends Record<string, unknown> {
  op: (typeof PATCH_OPS)[number]
  path: string
  /** Its place in the request, for error messages. */
  index: number
}

export type NewSection = Pick<NoteSection, 'key' | 'display_name' | 'kind' | 'payload'>

/** By column key. */
export type Cells = Record<string, string>

/**
 * `section` and `before` are section keys; without `before` a section goes to the end. Row indexes refer to
 * the note as it was read.
 */
export type CompiledNoteOp =
  | { op: 'test_version'; section?: string }
  | { op: 'test'; path: string; current: unknown; value: unknown }
  | { op: 'add_section'; section: NewSection; before: string | undefined }
  | { op: 'move_section'; section: string; before: string | undefined }
  | { op: 'copy_section'; section: string; before: string | undefined; key: string }
  | { op: 'append'; text: string }
  | { op: 'set_title'; section: string; title: string }
  | { op: 'add_row'; section: string; cells: Cells; at: number | undefined }
  | { op: 'replace_row'; section: string; row: number; cells: Cells }
  | { op: 'remove_row'; section: string; row: number }
  | { op: 'set_cell'; section: string; row: number; column: string; value: string }
  | { op: 'str_replace'; section: string; old: string; new: string }
  | { op: 'insert_after'; section: string; anchor: string; text: string }
  | { op: 'replace_body'; section: string; payload: SectionPayload }

export type OpOf<Name extends CompiledNoteOp['op']> = Extract<CompiledNoteOp, { op: Name }>

export function refuse({ index }: Pick<PatchOp, 'index'>, reason: string): never {
  throw invalidPatch(index, reason)
}

export function parseIndexToken(op: PatchOp, token: string, what: string): number {
  return /^\d+$/.test(token) ? Number(token) : refuse(op, `${what} must be a 0-based number, got "${token}"`)
}

export function requireOpText(op: PatchOp): string {
  return typeof op.text === 'string' && op.text
    ? op.text
    : refuse(op, `${op.op} needs text, the markdown to add`)
}

export const notSuggestableError = (opIndex: number, what: string) =>
  invalidPatch(
    opIndex,
    `${what} cannot be suggested yet. Tell the doctor to make this change in the note themselves.`,
    {
      reason: 'not available as a suggestion yet',
    },
  )
