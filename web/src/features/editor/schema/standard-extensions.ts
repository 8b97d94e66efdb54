/*
 * Assembles the Tiptap extensions for ordinary text, tables, lists and typography, adapted so that
 * clinical shorthand isn't taken for formatting while it is typed. NoteStarterKit goes through the
 * extensions of StarterKit and replaces some by name, with the help of adaptedNodes.
 * standardExtensions puts the result together with tables, styles and typography. Its two exported
 * callers differ in the table cells, which carry column data only for notes, and in the links,
 * which the default editor limits to https.
 */
import {
  findParentNode,
  InputRule,
  markInputRule,
  textblockTypeInputRule,
  type AnyExtension,
  type Extensions,
  type Mark,
  type Node,
} from '@tiptap/core'
import { Highlight } from '@tiptap/extension-highlight'
import { TaskItem, TaskList } from '@tiptap/extension-list'
import { Table, TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import { TextAlign } from '@tiptap/extension-text-align'
import { Color, FontFamily, TextStyle } from '@tiptap/extension-text-style'
import { Typography } from '@tiptap/extension-typography'
import { TextSelection } from '@tiptap/pm/state'
import { StarterKit, type StarterKitOptions } from '@tiptap/starter-kit'
import { clinicalFields, selectsClinicalField } from '../editing/clinical-fields'
import { stringDataAttr } from './attributes'
import { markdownStorage } from './markdown-rules'
import { writeHardBreak, writeTable, writeText } from './standard-markdown'
import { withTypedBullets, withTypedNumbers } from './typed-lists'

export const isHttpsUrl = (text: string) => /^https:\/\//i.test(text.trim())

/**
 * Tiptap's rules also match markers between spaces and beside digits, so "500 mg * 3 * 7 days" and "A *5 days, B 2*"
 * would lose their asterisks.
 */
const italicForms = [/(?:^|\s)(\*([^*\s\d](?:[^*]*[^*\s\d])?)\*)/, /(?:^|\s)(_([^_\s](?:[^_]*[^_\s])?)_)/]

const withStrictItalicRules = (italic: Mark) =>
  italic.extend({
    addInputRules() {
      // The added "$" makes a rule fire when the closing marker is typed. The first group spans
      // the markers and the second only the text between them; markInputRule keeps the last group,
      // so "*rest*" becomes "rest" in italics.
      return italicForms.map(({ source }) =>
        markInputRule({ find: new RegExp(`${source}$`), type: this.type }),
      )
    },
    // Pasted text has already been read as markdown
    addPasteRules: () => [],
  })

/** What replaces a standard node. Typing "+ ve", "> 3 weeks" or "# femur" starts no list, quote or heading. */
const adaptedNodes: Record<string, (node: Node) => Node> = {
  text: (text) => text.extend({ addStorage: markdownStorage(writeText) }),
  hardBreak: (hardBreak) => hardBreak.extend({ addStorage: markdownStorage(writeHardBreak) }),
  horizontalRule: (rule) =>
    rule.extend({
      // Returns false while a clinical field is selected, so a can() check also reports the
      // command as unavailable.
      addCommands() {
        const { setHorizontalRule } = this.parent!()
        return {
          setHorizontalRule: () => (props) =>
            !selectsClinicalField(props.state) && setHorizontalRule!()(props),
        }
      },
      addInputRules() {
        // Keeps the patterns of the parent's rules and wraps only their handlers. A handler that
        // returns null leaves the typed characters as text.
        return (this.parent?.() ?? []).map(
          ({ find, handler }) =>
            new InputRule({
              find,
              handler: (props) => (selectsClinicalField(props.state) ? null : handler(props)),
            }),
        )
      },
    }),
  // Only typing is affected: the quote's commands and its parsing stay.
  blockquote: (blockquote) => blockquote.extend({ addInputRules: () => [] }),
  heading: (heading) =>
    heading.extend({
      addInputRules() {
        // "## " and "### " start a heading only at the beginning of a block, and the anchored
        // pattern keeps "### " from matching level 2. Level 1 is still a valid heading, but has no
        // typed form.
        return [2, 3].map((level) =>
          textblockTypeInputRule({
            find: new RegExp(`^#{${level}}\\s$`),
            type: this.type,
            getAttributes: { level },
          }),
        )
      },
    }),
  bulletList: withTypedBullets,
  orderedList: withTypedNumbers,
}

const NoteStarterKit = StarterKit.extend({
  addExtensions() {
    // Works on the list that StarterKit itself builds, so an extension switched off in the options
    // isn't brought back here.
    const adapted = (this.parent?.() ?? []).map((extension) => {
      // Italic is a mark and needs its own branch, since adaptedNodes takes nodes. A name without
      // an entry there passes through unchanged.
      if (extension.name === 'italic') return withStrictItalicRules(extension as Mark)
      return adaptedNodes[extension.name]?.(extension as Node) ?? extension
    })
    // Added inside the kit, so both exported sets of extensions contain it.
    return [...adapted, clinicalFields]
  },
})

/** The rules that keep the meaning. "Pain (r) knee" is not "Pain ® knee", nor "<-2.5" an arrow. */
const SafeTypography = Typography.configure({
  copyright: false,
  laquo: false,
  leftArrow: false,
  multiplication: false,
  notEqual: false,
  oneHalf: false,
  oneQuarter: false,
  plusMinus: false,
  raquo: false,
  registeredTrademark: false,
  rightArrow: false,
  servicemark: false,
  superscriptThree: false,
  superscriptTwo: false,
  threeQuarters: false,
  trademark: false,
})

/**
 * The parent's attributes must be spread in, or cells would lose colspan, rowspan and their
 * widths.
 */
const withColumnAttributes = (cell: typeof TableCell) =>
  cell.extend({
    addAttributes() {
      return {
        ...this.parent?.(),
        ...stringDataAttr('data-col-key', 'colKey', null, { omitEmpty: true }),
        ...stringDataAttr('data-cell-type', 'cellType', 'markdown'),
      }
    },
  })

const NoteTable = Table.extend({
  addStorage: markdownStorage(writeTable),
  addCommands() {
    return {
      ...this.parent?.(),
      /** Leaves a line for what is typed next, which would otherwise go into the text below. */
      deleteTable:
        () =>
        ({ state: { schema, selection }, tr, dispatch }) => {
          // Searches upwards from the selection, so the innermost table around the cursor is the
          // one replaced.
          const table = findParentNode(({ type }) => type === this.type)(selection)
          // Without dispatch the command is only being asked whether it could run, and must answer
          // without touching the transaction.
          if (!table || !dispatch) return Boolean(table)
          // The range covers the whole table node, including its opening and closing positions.
          tr.replaceWith(table.pos, table.pos + table.node.nodeSize, schema.node('paragraph'))
          // One position past the start lies inside the new paragraph: for a table at 10, the
          // cursor goes to 11. It must be resolved in tr.doc, because the state's document still
          // holds the table.
          tr.setSelection(TextSelection.create(tr.doc, table.pos + 1)).scrollIntoView()
          return true
        },
    }
  },
})

/** "fever.No" is a missing space, although Norway's domains end in ".no". */
const isAddress = (text: string) => /^(https?:|mailto:|www\.)|@/i.test(text)

/**
 * The link options are spread last, so a caller's settings win over the ones given here.
 */
function standardExtensions(cells: AnyExtension[], link?: StarterKitOptions['link']): Extensions {
  return [
    NoteStarterKit.configure({
      heading: { levels: [1, 2, 3] },
      link: { openOnClick: false, autolink: true, linkOnPaste: true, shouldAutoLink: isAddress, ...link },
    }),
    Highlight,
    NoteTable.configure({ resizable: true }),
    TableRow,
    ...cells,
    TextStyle,
    Color,
    FontFamily,
    TextAlign.configure({ types: ['heading', 'paragraph'] }),
    TaskList,
    TaskItem.configure({ nested: true }),
    SafeTypography,
  ]
}

export const standardNoteExtensions = () =>
  standardExtensions([TableHeader, TableCell].map(withColumnAttributes))

/** For an editor without sections and clinical blocks. */
export const buildDefaultEditorExtensions = () =>
  standardExtensions([TableHeader, TableCell], { isAllowedUri: (url) => isHttpsUrl(url) })
