// The second stage of an edit: each operation becomes edits at positions of the editor's document, which is
// not changed yet.

import { canonicalJson } from '@common/canonical-json.ts'
import { validatePatchOps } from '../../suggestions'
import type { CompiledNoteOp, OpOf } from '../compile/ops'
import { Planner, type NotePlan, type PlanContext } from './plan'
import { replaceBody } from './replace-body'
import { addRow, removeRow, replaceRow, setCell } from './row-edits'
import { addSection, appendMarkdownSections, copySection, moveSection, setTitle } from './section-edits'
import { insertAfter, replaceWords } from './text-edits'

const PLANNERS: { [Name in CompiledNoteOp['op']]: (planner: Planner, op: OpOf<Name>) => void } = {
  str_replace: replaceWords,
  insert_after: insertAfter,
  replace_body: replaceBody,
  set_cell: setCell,
  add_row: addRow,
  replace_row: replaceRow,
  remove_row: removeRow,
  set_title: setTitle,
  append: appendMarkdownSections,
  add_section: addSection,
  move_section: moveSection,
  copy_section: copySection,
  // Versions are compared once it is known which sections the request touches
  test_version: () => {},
  test(planner, { path, current, value }) {
    if (canonicalJson(current) !== canonicalJson(value))
      planner.refuse(`test failed at ${path}: the note no longer holds that value.`, {
        reason: 'test failed',
        current,
      })
  },
}

export function planNoteEdits(context: PlanContext, ops: readonly CompiledNoteOp[]): NotePlan {
  const planner = new Planner(context)
  for (const [index, op] of ops.entries()) {
    planner.index = index
    PLANNERS[op.op](planner, op as never)
  }
  const plan = planner.finish()
  validatePatchOps(plan.edits)
  return plan
}
