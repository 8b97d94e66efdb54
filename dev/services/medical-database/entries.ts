export const slug = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')

/** Parses a text table: one row per line, with cells separated by "|". */
export const rowsOf = (table: string) =>
  table
    .trim()
    .split('\n')
    .map((line) => line.split('|').map((cell) => cell.trim()))

interface Named {
  name: string
  common_name?: string
  generic_name?: string
}

/**
 * Every word of the query must start a word of one of the entry's names. Names that start with the query rank first,
 * then those that contain it.
 */
export function search<T extends Named>(entries: readonly T[], query: string, limit: number): T[] {
  const wanted = slug(query)
  if (!wanted) return []
  const matches = entries.filter(({ name, common_name = '', generic_name = '' }) => {
    const words = slug(`${name} ${common_name} ${generic_name}`).split('-')
    return wanted.split('-').every((part) => words.some((word) => word.startsWith(part)))
  })
  const rank = ({ name }: T) => (slug(name).startsWith(wanted) ? 0 : slug(name).includes(wanted) ? 1 : 2)
  return matches.sort((a, b) => rank(a) - rank(b)).slice(0, limit)
}
