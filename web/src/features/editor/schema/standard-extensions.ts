import {
  findParentNode,
  InputRule,
  markInputRule,
  textblockTypeInputRule,
  wrappingInputRule,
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

export const isHttpsUrl = (text: string) => /^https:\/\//i.test(text.trim())

/**
 * Tiptap's rules also match markers between spaces and beside digits, so "500 mg * 3 * 7 days" and "A *5 days, B 2*"
 * would lose their asterisks.
 */
const italicForms = [/(?:^|\s)(\*([^*\s\d](?:[^*]*[^*\s\d])?)\*)/, /(?:^|\s)(_([^_\s](?:[^_]*[^_\s])?)_)/]

const withStrictItalicRules = (italic: Mark) =>
  italic.extend({
    addInputRules() {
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
      addCommands() {
        const { setHorizontalRule } = this.parent!()
        return {
          setHorizontalRule: () => (props) =>
            !selectsClinicalField(props.state) && setHorizontalRule!()(props),
        }
      },
      addInputRules() {
        return (this.parent?.() ?? []).map(
          ({ find, handler }) =>
            new InputRule({
              find,
              handler: (props) => (selectsClinicalField(props.state) ? null : handler(props)),
            }),
        )
      },
    }),
  blockquote: (blockquote) => blockquote.extend({ addInputRules: () => [] }),
  heading: (heading) =>
    heading.extend({
      addInputRules() {
        return [2, 3].map((level) =>
          textblockTypeInputRule({
            find: new RegExp(`^#{${level}}\\s$`),
            type: this.type,
            getAttributes: { level },
          }),
        )
      },
    }),
  bulletList: (list) =>
    list.extend({
      addInputRules() {
        const find = /^\s*([-*])\s$/
        const { handler: startList } = wrappingInputRule({ find, type: this.type })
        /** Where the text of the last item begins that was started with "-". */
        let afterDash = 0
        const startItem = new InputRule({
          find,
          handler(props) {
            // A diagnosis holds no list, and would only lose the sign of "- ve"
            if (selectsClinicalField(props.state)) return null
            startList(props)
            afterDash = props.match[1] === '-' ? props.state.tr.selection.$from.start() : 0
          },
        })
        // "- 0.50 DS" and "- ve" are values that begin with a minus
        const restoreMinus = new InputRule({
          find: /^(\d+\.\d+ ?D|\d+ ?D[SC]|ve\W)$/i,
          // Backspace would bring the bullet back, not delete the "D"
          undoable: false,
          handler({ state, range, match, commands }) {
            if (range.from !== afterDash || !commands.liftListItem('listItem')) return null
            state.tr.insertText(`- ${match[0]}`, state.tr.selection.$from.start(), state.tr.selection.to)
          },
        })
        return [startItem, restoreMinus]
      },
    }),
  orderedList: (list) =>
    list.extend({
      // "36. Caries" names a tooth, and "2021. Caesarean" a year: the next line must not begin with "37."
      addInputRules() {
        const starts = (this.parent?.() ?? []).map(
          ({ handler }) => new InputRule({ find: /^([1-9])\.\s$/, handler }),
        )
        // Who types each number would get "2. 2. Rest", and "4. 6. Squint" below the third cranial nerve
        const typedNumber = new InputRule({
          find: /^(\d+)\.\s$/,
          handler({ state: { tr }, range, match, commands }) {
            const { $from } = tr.selection
            const list = $from.depth > 1 ? $from.node(-2) : undefined
            const isNewItem = $from.parent.content.size === range.to - range.from && $from.index(-1) === 0
            if (list?.type.name !== 'orderedList' || !isNewItem || $from.indexAfter(-2) < list.childCount)
              return null
            if (Number(match[1]) === Number(list.attrs.start) + $from.index(-2))
              tr.delete(range.from, range.to)
            else if (!commands.liftListItem('listItem')) return null
          },
        })
        return [typedNumber, ...starts]
      },
      // Tiptap's own reading of pasted text makes "E. coli" the fifth entry of a list
      addProseMirrorPlugins: () => [],
    }),
}

const NoteStarterKit = StarterKit.extend({
  addExtensions() {
    const adapted = (this.parent?.() ?? []).map((extension) => {
      if (extension.name === 'italic') return withStrictItalicRules(extension as Mark)
      return adaptedNodes[extension.name]?.(extension as Node) ?? extension
    })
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
      /** Leaves a line for what is typed next: the caret would go on to the next text, such as an allergy. */
      deleteTable:
        () =>
        ({ state: { schema, selection }, tr, dispatch }) => {
          const table = findParentNode(({ type }) => type === this.type)(selection)
          if (!table || !dispatch) return Boolean(table)
          tr.replaceWith(table.pos, table.pos + table.node.nodeSize, schema.node('paragraph'))
          tr.setSelection(TextSelection.create(tr.doc, table.pos + 1)).scrollIntoView()
          return true
        },
    }
  },
})

/** "fever.No" is a missing space, although Norway's domains end in ".no". */
const isAddress = (text: string) => /^(https?:|mailto:|www\.)|@/i.test(text)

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
