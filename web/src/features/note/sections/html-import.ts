// Converts HTML rendered from markdown to the editor's standard blocks, without loading the editor.

import type { JSONContent } from '@tiptap/core'
import { emptyParagraph, inlineBlock, textBlock } from './nodes'

type Mark = NonNullable<JSONContent['marks']>[number]

const markOfTag: Record<string, string> = {
  b: 'bold',
  strong: 'bold',
  i: 'italic',
  em: 'italic',
  s: 'strike',
  del: 'strike',
  u: 'underline',
  mark: 'highlight',
  code: 'code',
}
/**
 * Marks are sorted by this list, so bold inside italic and italic inside bold give equal arrays,
 * and inlineContent can join neighbouring text that differs only in nesting.
 */
const markOrder = ['link', 'bold', 'code', 'italic', 'strike', 'underline', 'highlight']
/**
 * These tags end a paragraph in blocksIn; other elements are treated as part of the running text.
 * Levels 4 to 6 match as well, though blocksOf unwraps them into paragraphs.
 */
const blockTag = /^(p|div|h[1-6]|ul|ol|li|blockquote|pre|hr|table)$/
/**
 * Accepts the listed schemes, or an address without a colon. A link that fails the test loses its
 * mark but keeps its text.
 */
const safeUrl = /^(https?|ftps?|mailto|tel|sms):|^[^:]*$/i

export function htmlToBlocks(html: string): JSONContent[] {
  return blocksIn(new DOMParser().parseFromString(`<body>${html}</body>`, 'text/html').body)
}

/** Loose text between blocks becomes a paragraph. */
function blocksIn(parent: Element): JSONContent[] {
  const blocks: JSONContent[] = []
  let loose: Node[] = []
  // Runs before a block is added and once at the end, which keeps loose text in document order.
  // White space between blocks collapses to nothing and makes no paragraph.
  const endParagraph = () => {
    const content = inlineContent(loose)
    if (content.length) blocks.push({ type: 'paragraph', content })
    loose = []
  }
  for (const child of parent.childNodes) {
    if (isElement(child) && blockTag.test(child.localName)) {
      endParagraph()
      blocks.push(...blocksOf(child))
    } else loose.push(child)
  }
  endParagraph()
  return blocks
}

/**
 * Returns a list because one element can give several blocks or none: a div, p or li is unwrapped
 * into what it holds, and an empty p vanishes.
 */
function blocksOf(element: Element): JSONContent[] {
  switch (element.localName) {
    case 'h1':
    case 'h2':
    case 'h3':
      return [
        inlineBlock('heading', inlineContent([...element.childNodes]), {
          level: Number(element.localName[1]),
        }),
      ]
    case 'ul':
    case 'ol':
      return listOf(element)
    case 'table':
      return tableOf(element)
    case 'blockquote':
      return [{ type: 'blockquote', content: orEmptyParagraph(blocksIn(element)) }]
    case 'pre':
      // Takes the raw text, since inlineContent would collapse the line breaks and indentation of
      // the code.
      return [textBlock('codeBlock', element.textContent)]
    case 'hr':
      return [{ type: 'horizontalRule' }]
    default:
      return blocksIn(element)
  }
}

function listOf(list: Element): JSONContent[] {
  const items = [...list.childNodes].filter((child) => isElement(child) || child.textContent?.trim())
  // Text directly inside the list means it can't be split into items, so its content is kept as
  // ordinary blocks.
  if (!items.length || !items.every(isElement)) return blocksIn(list)
  const boxes = items.map((item) => {
    const box = item.querySelector('input')
    // The search also looks into nested lists, so a box counts only if this item is its nearest
    // li.
    return box?.closest('li') === item ? box : undefined
  })
  // One item without a box makes this an ordinary list, and piecesOf then writes the boxes as "[x]
  // " or "[ ] ".
  if (boxes.every((box) => box !== undefined)) {
    // Removed before the items are converted, or the box would also show up as text. Its checked
    // attribute can still be read afterwards.
    for (const box of boxes) box.remove()
    const content = items.map((item, index) => ({
      type: 'taskItem',
      attrs: { checked: boxes[index]?.hasAttribute('checked') },
      content: itemContent(item),
    }))
    return [{ type: 'taskList', content }]
  }
  const content = items.map((item) => ({ type: 'listItem', content: itemContent(item) }))
  if (list.localName === 'ul') return [{ type: 'bulletList', content }]
  // A missing start parses to NaN and falls back to 1, while an explicit 0 is kept.
  const start = Number.parseInt(list.getAttribute('start') ?? '')
  return [{ type: 'orderedList', attrs: { start: Number.isNaN(start) ? 1 : start }, content }]
}

/** An item must begin with a paragraph. */
function itemContent(item: Element): JSONContent[] {
  const blocks = blocksOf(item)
  return blocks[0]?.type === 'paragraph' ? blocks : [emptyParagraph(), ...blocks]
}

function tableOf(table: Element): JSONContent[] {
  // The query also finds rows of tables nested in cells; those belong to the inner table.
  const rows = [...table.querySelectorAll('tr')].filter((row) => row.closest('table') === table)
  const content = rows.map((row) => ({
    type: 'tableRow',
    content: [...row.children].map((cell) => ({
      type: cell.localName === 'th' ? 'tableHeader' : 'tableCell',
      content: orEmptyParagraph(blocksIn(cell)),
    })),
  }))
  return content.length ? [{ type: 'table', content }] : []
}

/** Collapses white space as a browser does: runs become one space, and lines are trimmed. */
function inlineContent(nodes: Node[]): JSONContent[] {
  const content: JSONContent[] = []
  // Trims the space at the end of a line, and removes a piece that is nothing else. Needed before
  // a hard break and at the very end.
  const endLine = () => {
    const last = content.at(-1)
    if (last?.text === ' ') content.pop()
    else if (last?.text) last.text = last.text.replace(/ $/, '')
  }
  for (const piece of nodes.flatMap((node) => piecesOf(node, []))) {
    // Only a hard break has no text; text pieces have at least an empty string.
    if (piece.text === undefined) {
      endLine()
      content.push(piece)
      continue
    }
    const last = content.at(-1)
    // Non-breaking spaces are not in the class and survive.
    let text = piece.text.replace(/[ \t\r\n\f]+/g, ' ')
    // Collapses spaces across pieces: after "a ", the piece " b" loses its space. At the start of
    // a line, or after a hard break, the leading space goes too.
    if (!last?.text || last.text.endsWith(' ')) text = text.replace(/^ /, '')
    if (last?.text && JSON.stringify(last.marks) === JSON.stringify(piece.marks)) last.text += text
    else if (text) content.push({ ...piece, text })
  }
  endLine()
  return content
}

function piecesOf(node: Node, marks: Mark[]): JSONContent[] {
  const text = (text: string | null) => ({
    type: 'text',
    ...(marks.length > 0 && { marks }),
    text: text ?? '',
  })
  if (!isElement(node)) return [text(node.textContent)]
  const children = [...node.childNodes].flatMap((child) => piecesOf(child, withMarkOf(node, marks)))
  // Elements that the editor has no node for are kept as text
  switch (node.localName) {
    case 'br':
      return [{ type: 'hardBreak' }]
    case 'img':
      return [text(node.getAttribute('alt'))]
    case 'input':
      return [text(node.hasAttribute('checked') ? '[x] ' : '[ ] ')]
    case 'sup':
      return [text('^'), ...children]
    default:
      // A block inside inline markup can't end the paragraph here, so spaces keep its words apart
      // from their neighbours; inlineContent removes the surplus.
      return blockTag.test(node.localName) ? [text(' '), ...children, text(' ')] : children
  }
}

function withMarkOf(element: Element, marks: Mark[]): Mark[] {
  const href = element.localName === 'a' && element.getAttribute('href')
  const type = href && safeUrl.test(href) ? 'link' : markOfTag[element.localName]
  // The code mark excludes all other marks
  if (!type || marks.some((mark) => mark.type === type || mark.type === 'code')) return marks
  // Code drops the marks around it, a link included, and the check above stops marks inside it.
  if (type === 'code') return [{ type }]
  // Sorts a new array, because the one passed in is shared with sibling nodes.
  return [...marks, href ? { type, attrs: { href } } : { type }].sort(
    (a, b) => markOrder.indexOf(a.type) - markOrder.indexOf(b.type),
  )
}

const isElement = (node: Node): node is Element => node.nodeType === Node.ELEMENT_NODE

const orEmptyParagraph = (blocks: JSONContent[]) => (blocks.length ? blocks : [emptyParagraph()])
