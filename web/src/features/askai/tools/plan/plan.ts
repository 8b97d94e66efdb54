import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { NodeAttrs } from '@/features/note/blocks'
import { invalidPatch, type NoteEdit, type Range } from '../../suggestions'
import { sectionNames } from '../model/agent-sections'
import { sectionByKey, type BlockSegment, type NoteSegment, type PlacedNode } from '../model/segments'

export interface PlanContext {
  editor: Editor
  sections: readonly NoteSegment[]
  /** The name of a catalogue id that came from a search in this session. */
  foundName: (id: string) => string | undefined
}

export interface NotePlan {
  edits: NoteEdit[]
  /** The keys of the sections whose content changes. */
  touched: Set<string>
  /** The order of the sections changes. */
  needsNoteVersion: boolean
  /** What was ignored, for the agent. */
  warnings: string[]
}

/** The plan of one request while it is being made. */
export class Planner implements NotePlan {
  edits: NoteEdit[] = []
  needsNoteVersion = false
  readonly touched = new Set<string>()
  readonly warnings: string[] = []
  readonly insertPosByNewKey = new Map<string, number>()
  /** The index of the operation that is being planned. */
  index = 0
  readonly context: PlanContext
  readonly doc: Node
  /** New attributes by node position. All changes to one row or section make one edit. */
  private readonly staged = new Map<number, { index: number; attrs: NodeAttrs }>()
  private readonly writtenCells = new Set<string>()

  constructor(context: PlanContext) {
    this.context = context
    this.doc = context.editor.state.doc
  }

  get schema() {
    return this.doc.type.schema
  }

  refuse(reason: string, data?: object): never {
    throw invalidPatch(this.index, reason, data)
  }

  findSectionByKey(key: string): NoteSegment {
    const { sections } = this.context
    const reason = `There is no section "${key}". Use a key from read_note.`
    return sectionByKey(sections, key) ?? this.refuse(reason, { sections: sectionNames(sections) })
  }

  /** A section whose content the operation changes. */
  markTouched(key: string): NoteSegment {
    this.touched.add(key)
    return this.findSectionByKey(key)
  }

  requireSectionBlock(section: NoteSegment, verb: 'renamed' | 'moved' | 'copied'): BlockSegment {
    if (section.kind === 'block') return section
    return this.refuse(
      `"${section.key}" is free text outside any section; it can be edited with str_replace, insert_after or replace on /payload/markdown, but not ${verb}.`,
    )
  }

  /** Without nodes it deletes the range. */
  replaceBlocks({ from, to }: Range, nodes: readonly Node[]): void {
    this.edits.push({ index: this.index, kind: 'blocks', from, to, nodes })
  }

  insertBlocks(position: number, nodes: readonly Node[]): void {
    this.replaceBlocks({ from: position, to: position }, nodes)
  }

  isStaged = ({ pos }: PlacedNode) => this.staged.has(pos)

  /** With the changes of the earlier operations. */
  attrsOf = ({ pos, node }: PlacedNode): NodeAttrs => this.staged.get(pos)?.attrs ?? node.attrs

  stage(target: PlacedNode, changes: NodeAttrs): void {
    const index = this.staged.get(target.pos)?.index ?? this.index
    this.staged.set(target.pos, { index, attrs: { ...this.attrsOf(target), ...changes } })
  }

  /** A cell can be written once in a request. What else the change clears is kept if an operation has written it. */
  stageRowAttrs(row: PlacedNode, column: string, changes: NodeAttrs): void {
    const isWritten = (key: string) => this.writtenCells.has(`${row.pos}:${key}`)
    if (isWritten(column)) this.refuse(`Another op already changes column ${column} of this row. Merge them.`)
    this.stage(row, Object.fromEntries(Object.entries(changes).filter(([key]) => !isWritten(key))))
    this.writtenCells.add(`${row.pos}:${column}`)
  }

  finish(): NotePlan {
    const staged = [...this.staged].map(([from, edit]): NoteEdit => ({
      ...edit,
      kind: 'attrs',
      from,
      to: from + 1,
    }))
    const { touched, needsNoteVersion, warnings } = this
    return { edits: [...this.edits, ...staged], touched, needsNoteVersion, warnings }
  }
}
