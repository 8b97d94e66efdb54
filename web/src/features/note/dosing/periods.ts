import { counted } from '@common/counted.ts'

/** A unit of time, with the words for it and the largest count that makes sense. */
export interface Period {
  name: string
  limit: number
  words: readonly string[]
}

export const period = (name: string, limit: number, words: string): Period => ({
  name,
  limit,
  words: words.split(' '),
})

export const periodNamed = (word: string, periods: readonly Period[]) =>
  periods.find(({ words }) => words.includes(word))

/** "1 year", "2 years"; undefined when the count is out of range. */
export function countOf(count: number, { name, limit }: Period): string | undefined {
  return count < 1 || count > limit ? undefined : counted(count, name)
}
