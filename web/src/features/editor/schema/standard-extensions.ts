import { markInputRule, type AnyExtension, type Extensions, type Mark, type Node } from '@tiptap/core'
import { Highlight } from '@tiptap/extension-highlight'
import { TaskItem, TaskList } from '@tiptap/extension-list'
import { Table, TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import { TextAlign } from '@tiptap/extension-text-align'
import { Color, FontFamily, TextStyle } from '@tiptap/extension-text-style'
import { Typography } from '@tiptap/extension-typography'
import { StarterKit, type StarterKitOptions } from '@tiptap/starter-kit'
import { stringDataAttr } from './attributes'
import { markdownStorage } from './markdown-rules'
import { writeTable, writeText } from './standard-markdown'

export const isHttpsUrl = (text: string) => /^https:\/\//i.test(text.trim())

/** Tiptap's rules also match markers between spaces, so "500 mg * 3 * 7 days" would lose its asterisks. */
const italicForms = [/(?:^|\s)(\*([^*\s](?:[^*]*[^*\s])?)\*)/, /(?:^|\s)(_([^_\s](?:[^_]*[^_\s])?)_)/]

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

const NoteStarterKit = StarterKit.extend({
  addExtensions() {
    return (this.parent?.() ?? []).map((extension) => {
      if (extension.name === 'italic') return withStrictItalicRules(extension as Mark)
      if (extension.name !== 'text') return extension
      return (extension as Node).extend({ addStorage: markdownStorage(writeText) })
    })
  },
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

function standardExtensions(cells: AnyExtension[], link?: StarterKitOptions['link']): Extensions {
  return [
    NoteStarterKit.configure({
      heading: { levels: [1, 2, 3] },
      link: { openOnClick: false, autolink: true, linkOnPaste: true, ...link },
    }),
    Highlight,
    Table.extend({ addStorage: markdownStorage(writeTable) }).configure({ resizable: true }),
    TableRow,
    ...cells,
    TextStyle,
    Color,
    FontFamily,
    TextAlign.configure({ types: ['heading', 'paragraph'] }),
    TaskList,
    TaskItem.configure({ nested: true }),
    Typography,
  ]
}

export const standardNoteExtensions = () =>
  standardExtensions([TableHeader, TableCell].map(withColumnAttributes))

/** For an editor without sections and clinical blocks. */
export const buildDefaultEditorExtensions = () =>
  standardExtensions([TableHeader, TableCell], { isAllowedUri: (url) => isHttpsUrl(url) })
