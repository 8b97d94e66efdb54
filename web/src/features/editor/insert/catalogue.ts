// What the slash menu, the toolbar and "Add section" offer.

import {
  BedDouble,
  Bold,
  CalendarClock,
  ClipboardList,
  FlaskConical,
  Heading1,
  Heading2,
  Heading3,
  HeartPulse,
  History,
  Italic,
  List,
  ListChecks,
  ListOrdered,
  Minus,
  NotebookPen,
  Pilcrow,
  Pill,
  Redo2,
  ScanSearch,
  Scissors,
  Stethoscope,
  Strikethrough,
  Table,
  TextQuote,
  Underline,
  Undo2,
  UserRoundPlus,
  type LucideIcon,
} from 'lucide-react'
import type { AddableKind } from '@/features/note/sections'
import type { CommandName } from '../component/commands'

export interface MenuItem {
  /**
   * Must be unique among rows shown together, because the list uses it as the React key.
   */
  key: string
  title: string
  description: string
  icon: LucideIcon
  command: CommandName
  /**
   * Set for headings only, whose three items share one command and differ just in the level.
   */
  payload?: { level: 1 | 2 | 3 }
  /** A node type that the editor's schema must have. */
  requires?: string
}

/**
 * An item with the label of its group. The list prints a label where it differs from that of the
 * row before, so rows of one group must stay adjacent.
 */
export interface MenuRow extends MenuItem {
  group?: string | undefined
}

type ItemSpec = [
  title: string,
  description: string,
  icon: LucideIcon,
  command: CommandName,
  requires?: string,
]

/**
 * Items keep the order in which the specs are written, which is the order in the menus. The level
 * of a heading is read from the last character of its key, so `heading2` gives level 2, and a key
 * with the `heading` command has to end in 1, 2 or 3.
 */
const itemsOf = <Key extends string>(specs: Record<Key, ItemSpec>): MenuItem[] =>
  Object.entries<ItemSpec>(specs).map(([key, [title, description, icon, command, requires]]) => ({
    key,
    title,
    description,
    icon,
    command,
    requires,
    ...(command === 'heading' && { payload: { level: Number(key.at(-1)) as 1 | 2 | 3 } }),
  }))

/**
 * The kinds listed under `insertSections`. The other addable kinds must all have an entry in
 * `sections`, so a new kind does not compile until it gets one in either record.
 */
type PlainKind = 'TABLE' | 'LIST' | 'NARRATIVE'

// prettier-ignore
const sections = itemsOf<Exclude<AddableKind, PlainKind>>({
  VITAL_TABLE: ['Vitals', 'BP, pulse, temperature, SpO₂ and more', HeartPulse, 'vitalTable', 'vitalTable'],
  PATIENT_MEDICAL_HISTORY: ['Medical History', 'Past illness, family history, habits, allergies and past procedures', History, 'medicalHistorySection', 'lineItemGroups'],
  PROCEDURES: ['Past Procedures', 'Surgeries and procedures done earlier', Scissors, 'procedureTable', 'procedureTable'],
  DIAGNOSIS: ['Diagnosis', "The doctor's assessment", Stethoscope, 'diagnosisSection', 'lineItemList'],
  MEDICATION_TABLE: ['Medication Table', 'Medicines prescribed in this visit', Pill, 'medicationTable', 'medicationTable'],
  LAB_RESULTS: ['Lab Result Table', 'Results of tests already done', ClipboardList, 'labResultTable', 'labResultTable'],
  LAB_INVESTIGATIONS: ['Lab Investigation Table', 'Tests to order or advise', FlaskConical, 'labInvestigationTable', 'labInvestigationTable'],
  EXAMINATION_FINDINGS: ['Examination Findings', 'Clinical signs observed on examination', ScanSearch, 'examinationFindingsTable', 'examinationFindingsTable'],
  FOLLOW_UP: ['Follow-up', 'Next visit date and advice', CalendarClock, 'followUpSection', 'followUp'],
  IP_ADMISSION: ['IP Admission', 'Hospital admission advice and details', BedDouble, 'ipAdmissionSection', 'ipAdmission'],
  REFERRAL: ['Referral', 'Refer the patient to a doctor or specialty', UserRoundPlus, 'referralTable', 'referralTable'],
})

// prettier-ignore
const insertSections = itemsOf<PlainKind>({
  TABLE: ['Table section', 'Insert a new titled table section', Table, 'table'],
  LIST: ['Bullet list section', 'Insert a new titled bullet list section', List, 'listSection', 'sectionBlock'],
  NARRATIVE: ['Notes section', 'Insert a new titled freeform section', NotebookPen, 'narrativeSection', 'sectionBlock'],
})

/**
 * Quote and separator name no required node type, so they are offered whatever the schema holds.
 */
const insertBlocks = itemsOf({
  quote: ['Quote', 'Add a blockquote', TextQuote, 'blockquote'],
  checklist: ['Checklist', 'Create a task list with checkboxes', ListChecks, 'taskList', 'taskList'],
  separator: ['Separator', 'Add a divider', Minus, 'hr'],
})

/**
 * None of these has a requirement, which is why `buildMenuCatalogue` returns the list unfiltered.
 */
const format = itemsOf({
  bold: ['Bold', 'Make text bold', Bold, 'bold'],
  italic: ['Italic', 'Make text italic', Italic, 'italic'],
  underline: ['Underline', 'Underline text', Underline, 'underline'],
  heading1: ['Heading 1', 'Large section heading', Heading1, 'heading'],
  heading2: ['Heading 2', 'Medium section heading', Heading2, 'heading'],
  heading3: ['Heading 3', 'Small section heading', Heading3, 'heading'],
  bulletList: ['Bullet List', 'Create a bullet list', List, 'bulletList'],
  orderedList: ['Ordered List', 'Create a numbered list', ListOrdered, 'orderedList'],
  strike: ['Strikethrough', 'Strike through text', Strikethrough, 'strike'],
})

/**
 * Left out of `buildMenuCatalogue`, so these never appear among the rows of `slashMenuRows`.
 */
const toolbarOnly = itemsOf({
  paragraph: ['Normal text', 'Plain paragraph text', Pilcrow, 'paragraph'],
  undo: ['Undo', 'Undo the last change', Undo2, 'undo'],
  redo: ['Redo', 'Redo the last change', Redo2, 'redo'],
})

/**
 * Every item, whatever the schema supports, including the toolbar-only ones. The rows that the
 * slash menu shows come from `slashMenuRows` instead.
 */
export const SLASH_MENU_ITEMS: readonly MenuItem[] = [
  ...sections,
  ...insertSections,
  ...insertBlocks,
  ...format,
  ...toolbarOnly,
]

/** The items that an editor with these node types can insert. */
export function buildMenuCatalogue(nodeTypes: ReadonlySet<string>) {
  // With no `sectionBlock` in the schema, "Bullet list section" and "Notes section" drop out,
  // while "Table section" stays because it requires nothing.
  const available = (items: MenuItem[]) =>
    items.filter(({ requires }) => !requires || nodeTypes.has(requires))
  return {
    sections: available(sections),
    insertSections: available(insertSections),
    insertBlocks: available(insertBlocks),
    format,
  }
}

/** The items with a word in their title that starts with the query. */
export function filterMenuItems(items: readonly MenuItem[], query: string, group?: string): MenuRow[] {
  // An empty query matches every item, since each word starts with an empty string. Titles are
  // split at spaces and hyphens, so "up" finds "Follow-up", but "lab res" finds nothing because no
  // single word holds a space.
  const wanted = query.trim().toLowerCase()
  return items
    .filter(({ title }) =>
      title
        .toLowerCase()
        .split(/[\s-]+/)
        .some((word) => word.startsWith(wanted)),
    )
    .map((item) => ({ ...item, group }))
}

/** In a field of a clinical block, only sections can be added, after the one with the field. */
export function slashMenuRows(nodeTypes: ReadonlySet<string>, query: string, inField = false): MenuRow[] {
  const catalogue = buildMenuCatalogue(nodeTypes)
  // Both lists of sections share one label here, and quotes, checklists, separators and formatting
  // are left out.
  if (inField)
    return filterMenuItems([...catalogue.sections, ...catalogue.insertSections], query, 'Add section')
  // Joining whole groups keeps each label to one appearance. With all node types present, "table"
  // gives Medication Table, Lab Result Table and Lab Investigation Table under "Add section", then
  // Table section under "Insert".
  return [
    ...filterMenuItems(catalogue.sections, query, 'Add section'),
    ...filterMenuItems([...catalogue.insertSections, ...catalogue.insertBlocks], query, 'Insert'),
    ...filterMenuItems(catalogue.format, query, 'Format'),
  ]
}
