// Lists that start with a typed "- " or "1. ". A clinical note begins lines like that with values, too.
import { InputRule, wrappingInputRule, type Node } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import { Plugin } from '@tiptap/pm/state'
import { isInTable } from '@tiptap/pm/tables'

export const withTypedBullets = (list: Node): Node =>
  list.extend({
    addInputRules() {
      const { editor, name } = this
      const find = /^\s*([-*])\s$/
      const { handler: startList } = wrappingInputRule({ find, type: this.type })
      /** Where the text of the last item begins that was started with "-". */
      let afterDash = 0
      const startItem = new InputRule({
        find,
        handler(props) {
          // A clinical field can't hold a list, and in a table's cell "- ve" is a value
          if (isInTable(props.state) || startList(props) === null) return null
          afterDash = props.match[1] === '-' ? props.state.tr.selection.$from.start() : 0
        },
      })
      // "- 0.50 DS" and "- ve" are values that begin with a minus
      const restoreMinus = new InputRule({
        find: /^(\d+\.\d+ ?D|\d+ ?D[SC]|ve\W)$/i,
        // Backspace would bring the bullet back, not delete the "D"
        undoable: false,
        handler({ state, range, match, commands }) {
          // The doctor may have deleted the "- " and started with "1. "
          const isOwnItem = range.from === afterDash && editor.isActive(name)
          if (!isOwnItem || !commands.liftListItem('listItem')) return null
          state.tr.insertText(`- ${match[0]}`, state.tr.selection.$from.start(), state.tr.selection.to)
        },
      })
      /** Drops a bullet that is typed in an item, which has one. Before a number, or in "- ve", it is a minus. */
      const typedBullet = new InputRule({
        find: /^[-*]\s(?:(?!ve)\p{L}[\p{L}\p{M}\s]|ve\p{L})$/iu,
        undoable: false,
        handler({ state: { tr }, range }) {
          const { $from } = tr.selection
          const isItem = $from.depth > 1 && $from.node(-2).type.name === name && $from.index(-1) === 0
          if (!isItem) return null
          tr.delete(range.from, range.from + 2)
        },
      })
      return [startItem, restoreMinus, typedBullet]
    },
  })

export const withTypedNumbers = (list: Node): Node =>
  list.extend({
    // "36. Caries" names a tooth, and "2021. Caesarean" a year: the next line must not begin with "37."
    addInputRules() {
      const starts = (this.parent?.() ?? []).map(
        ({ handler }) => new InputRule({ find: /^([1-9])\.\s$/, handler }),
      )
      // Drops a typed number that the item has anyway. With any other number, the line is no item of this list.
      const typedNumber = new InputRule({
        find: /^(\d+)\.\s$/,
        handler({ state: { tr }, range, match, commands }) {
          const { $from } = tr.selection
          const list = $from.depth > 1 ? $from.node(-2) : undefined
          const isNewItem = $from.parent.content.size === range.to - range.from && $from.index(-1) === 0
          if (list?.type.name !== 'orderedList' || !isNewItem || $from.indexAfter(-2) < list.childCount)
            return null
          if (Number(match[1]) === Number(list.attrs.start) + $from.index(-2)) tr.delete(range.from, range.to)
          else if (!commands.liftListItem('listItem')) return null
        },
      })
      return [typedNumber, ...starts]
    },
    // Tiptap's own reading of pasted text makes "E. coli" the fifth entry of a list
    addProseMirrorPlugins: () => [joinSplitLists()],
  })

/** Backspace takes an item out of its list by splitting it. The items below would be numbered from 1 again. */
const joinSplitLists = () =>
  new Plugin({
    appendTransaction(transactions, before, { doc, selection: { $from }, tr }) {
      const depth = $from.depth - 2
      // Undo brings back what was there, which may be two lists
      const isEdited = transactions.some((change) => change.docChanged && !isHistoryTransaction(change))
      if (depth < 1 || !isEdited) return null
      const list = $from.node(depth)
      const end = $from.after(depth)
      const isList = ['orderedList', 'bulletList'].includes(list.type.name)
      if (!isList || !doc.resolve(end).nodeAfter?.sameMarkup(list)) return null
      // Two lists that were neighbours before have numbers of their own
      const earlierEnd = transactions.reduceRight((pos, { mapping }) => mapping.invert().map(pos), end)
      const { nodeBefore, nodeAfter } = before.doc.resolve(earlierEnd)
      const wereNeighbours = [nodeBefore, nodeAfter].every((node) => node?.type === list.type)
      return wereNeighbours ? null : tr.join(end)
    },
  })
