import { isAnswer } from '@/features/note/blocks'

/** 1 for the down arrow, -1 for the up arrow, else 0. */
export const arrowStep = (key: string) => (key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0)

export const wrapAround = (index: number, count: number) => (index + count) % count

const comparable = (text: string) => text.toLowerCase().replace(/\s+/g, '')

const abbreviationOrNumber = /^\s*(\p{Lu}{2,4}|\d+)\s*$/u

/**
 * The label that Enter may take for the typed text: the same or a completion of it, never one that only contains it.
 * "MI" isn't the beginning of "Migraine", "2010" of "2010 Days", or "No" of "Note". -1 if there is none.
 */
export function completionIndex(typed: string, labels: readonly (string | undefined)[]): number {
  const wanted = comparable(typed)
  const comparables = labels.map((label) => label && comparable(label))
  const exact = comparables.indexOf(wanted)
  if (exact >= 0 || abbreviationOrNumber.test(typed)) return exact
  // "N" may become "No"
  const mayBecome = (label: string) => !isAnswer(typed) || isAnswer(label)
  return comparables.findIndex((label) => label?.startsWith(wanted) && mayBecome(label))
}

/**
 * The same for names from the catalogue, where many begin alike. Enter may finish a word of the best match, but continues no
 * finished one: "Diabetes" isn't "Diabetes insipidus". Nor is "mi" the beginning of "Migraine".
 */
export function nameCompletionIndex(typed: string, names: readonly (string | undefined)[]): number {
  const index = completionIndex(typed, names)
  const { length } = typed.trim()
  const rest = names[index]?.slice(length)
  return !rest || (index === 0 && length > 2 && /^\p{L}/u.test(rest)) ? index : -1
}
