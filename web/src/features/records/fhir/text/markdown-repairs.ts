// Record text is written by people and language models, and is often only nearly markdown.
import { escapeSign, numberEscaper, WORD_CHAR_PATTERN } from '@/features/note/blocks'

const FENCE_START_PATTERN = /^\s*(```|~~~)/
const SYMBOL_CHAR_PATTERN = /[^\s\p{L}\p{M}\p{N}]/u
const TABLE_SEPARATOR_PATTERN = /^\s*\|?\s*:?-+:?\s*(\|\s*:?-+:?\s*)*(\|\s*)?$/
const UNESCAPED_PIPE_PATTERN = /(?<!\\)\|/

/** Rewrites each run of non-blank lines outside the code fences. */
function mapBlocks(text: string, rewrite: (block: string[]) => string[]): string {
  const lines: string[] = []
  let block: string[] = []
  let isFenced = false
  for (const line of text.split('\n')) {
    const isFence = FENCE_START_PATTERN.test(line)
    if (isFence) isFenced = !isFenced
    if (isFence || isFenced || !line.trim()) {
      lines.push(...rewrite(block), line)
      block = []
    } else block.push(line)
  }
  return [...lines, ...rewrite(block)].join('\n')
}

const countTableCells = (line: string) =>
  line
    .trim()
    .replace(/^\||\|$/g, '')
    .split(UNESCAPED_PIPE_PATTERN).length

/** Makes a table of lines that have the same number of cells and lack only the delimiter row. */
export const addTableDelimiterRows = (text: string): string =>
  mapBlocks(text, (block) => {
    const [head = '', ...rows] = block
    const cells = countTableCells(head)
    const isRow = (line: string) => line.includes('|') && countTableCells(line) === cells
    if (rows.length === 0 || cells < 2 || !block.every(isRow)) return block
    // A row of single dashes further down is a row of empty values.
    const isSeparator = (line: string, index: number) =>
      TABLE_SEPARATOR_PATTERN.test(line) && (index === 1 || line.includes('---'))
    return block.some(isSeparator) ? block : [head, Array(cells).fill('---').join(' | '), ...rows]
  })

/**
 * Repairs "** Plan **" and "**Plan:**rest", which a markdown parser would show with their asterisks, and "+ ve" and
 * "> 3 weeks", which would lose their signs.
 */
export function repairMarkers(markdown: string): string {
  const escapeNumber = numberEscaper()
  return mapBlocks(markdown, (block) => block.map(escapeSign).map(escapeNumber).map(repairLine))
}

function repairLine(line: string): string {
  const pieces = line.split('**')
  if (line.includes('`') || pieces.length % 2 === 0) return line
  let repaired = pieces[0]!
  for (let at = 1; at < pieces.length; at += 2) {
    const [run, after] = [pieces[at]!, pieces[at + 1]!]
    const bold = run.trim()
    if (!bold) {
      repaired += `**${run}**${after}`
      continue
    }
    const runsIntoWord = SYMBOL_CHAR_PATTERN.test(bold.at(-1)!) && WORD_CHAR_PATTERN.test(after.charAt(0))
    const gapBefore = /^\s/.test(run) && /\S$/.test(repaired) ? ' ' : ''
    const gapAfter = /^\S/.test(after) && (/\s$/.test(run) || runsIntoWord) ? ' ' : ''
    repaired += `${gapBefore}**${bold}**${gapAfter}${after}`
  }
  return repaired
}
