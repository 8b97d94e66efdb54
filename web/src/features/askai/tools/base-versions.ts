/*
 * Decides whether an agent's edit may go ahead on a note that may have changed since it was read.
 * The operations are compiled and planned first, because only the plan tells which sections are
 * touched and whether the version of the whole note is needed. The versions that the agent gave
 * are then compared with the current ones. A mismatch throws an error that carries current
 * sections, so that the agent can redo the edit; otherwise the operations and their plan are
 * returned.
 */
import { parseJsonPointer } from '@/features/note'
import { listOrEmpty, recordOrEmpty } from '@/features/note/blocks'
import { NoteToolError } from '../suggestions'
import { compilePatchOps } from './compile/compile-ops'
import type { CompiledNoteOp } from './compile/ops'
import { noteVersion, staleNoteError, toAgentSection, type AgentSection } from './model/agent-sections'
import { hasShifted, rememberOrder } from './model/order-as-read'
import type { NotePlan, PlanContext } from './plan/plan'
import { planNoteEdits } from './plan/plan-edits'

export interface EditNoteInput {
  document_id: string
  base_version?: string
  base_versions?: Record<string, string>
  ops: unknown[]
}

const NOTE_CHANGED =
  'The note changed since you read it. Here are the current sections; redo the edit on them.'
const ORDER_UNPROVEN =
  'The note changed since you read it, or base_version is missing. Here are the current sections; redo the edit on them.'
const SECTIONS_CHANGED =
  'These sections changed since you read them. Here they are now; redo the edit on them.'

/** Compiles and plans an edit, provided that what it touches is unchanged since the agent read it. */
export function checkBaseVersions(
  context: PlanContext & { documentId: string },
  input: EditNoteInput,
): { ops: CompiledNoteOp[]; plan: NotePlan } {
  const sections = context.sections.map(toAgentSection)
  const isNoteUnchanged = givenNoteVersion(input) === noteVersion(sections)
  // Without a list the reply covers the whole note, and the order of its sections is remembered as
  // the one the agent has now seen. A reply with only some sections shows no order, so none is
  // remembered.
  function stale(message: string, listed?: AgentSection[]) {
    if (!listed) rememberOrder(context.editor, sections)
    return staleNoteError(context.documentId, sections, message, listed)
  }

  // Declared outside the `try` because the `catch` reads it: it is still undefined if compiling
  // failed, and set if only planning did.
  let ops: CompiledNoteOp[] | undefined
  let plan: NotePlan
  try {
    ops = compilePatchOps(input.ops, sections)
    plan = planNoteEdits(context, ops)
  } catch (error) {
    // If an operation no longer applies, the most useful reply is the note as it is now
    const given = [...givenSectionVersions(input, sections, ops)]
    const holds = ([key, version]: [string, unknown]) =>
      sections.some((section) => section.key === key && section.version === version)
    // Section versions, when given, decide alone; the note's version counts only without them. If
    // all of them hold, the agent's operation itself is at fault and the original error is thrown.
    const isUnchanged = given.length ? given.every(holds) : isNoteUnchanged
    throw error instanceof NoteToolError && !isUnchanged ? stale(NOTE_CHANGED) : error
  }

  if (plan.needsNoteVersion && !isNoteUnchanged) throw stale(ORDER_UNPROVEN)
  const given = givenSectionVersions(input, sections, ops)
  if (!given.size && plan.touched.size && !isNoteUnchanged) throw stale(NOTE_CHANGED)
  if (!isNoteUnchanged && hasShifted(context.editor, sections, plan.touched)) throw stale(NOTE_CHANGED)
  // A touched section without a given version counts as changed, since undefined never equals its
  // version. If versions came for a alone and the plan touches a and b, b is listed.
  const changed = sections.filter(({ key, version }) => plan.touched.has(key) && given.get(key) !== version)
  if (given.size && changed.length) throw stale(SECTIONS_CHANGED, changed)
  return { ops, plan }
}

/** The request's `test` operations with a string value, by operation index. */
const stringTests = ({ ops }: EditNoteInput) =>
  listOrEmpty(ops)
    .map(recordOrEmpty)
    .flatMap(({ op, path, value }, index) =>
      op === 'test' && typeof path === 'string' && typeof value === 'string' ? { index, path, value } : [],
    )

const givenNoteVersion = (input: EditNoteInput) =>
  stringTests(input).find(({ path }) => path === '/version')?.value ?? input.base_version

/** By section key. A test wins over `base_versions`. */
function givenSectionVersions(
  input: EditNoteInput,
  sections: AgentSection[],
  ops: CompiledNoteOp[] | undefined,
) {
  const versions = new Map<string, unknown>(Object.entries(input.base_versions ?? {}))
  // Tests are applied after `base_versions` and overwrite its entries; of two tests on one section
  // the later wins.
  for (const { index, path, value } of stringTests(input)) {
    const [root, place = '', field, ...rest] = parseJsonPointer(path)
    if (root !== 'sections' || !/^\d+$/.test(place) || field !== 'version' || rest.length) continue
    // Only the compiler knows which section an index means after an earlier add or move
    const compiled = ops?.[index]
    const key = compiled?.op === 'test_version' ? compiled.section : sections[Number(place)]?.key
    if (key !== undefined) versions.set(key, value)
  }
  return versions
}
