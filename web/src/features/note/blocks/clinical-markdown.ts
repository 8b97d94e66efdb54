// Markdown that people and language models write about patients is read here so that no value loses a sign.

import type { gfmTable } from 'micromark-extension-gfm-table'
import { SIGNED_VALUE } from './values'

type Syntax = ReturnType<typeof gfmTable>

/** Indian vowel signs, as at the end of "गोली", are marks. */
export const WORD_CHAR_PATTERN = /[\p{L}\p{M}\p{N}]/u
const STAR = 42

const isWordCode = (code: number | null) =>
  code !== null && code > 0 && WORD_CHAR_PATTERN.test(String.fromCharCode(code))

const isDigitCode = (code: number | null) => code !== null && code >= 48 && code <= 57

export const clinicalSyntax: Syntax = {
  // An indented line stays a paragraph, and so does "Allergies:" above a dash. "[Plan]: rest" stays visible.
  disable: { null: ['codeIndented', 'definition', 'setextUnderline'] },
  text: {
    // The asterisk in "2*5 mg" means multiplication. Parsed as emphasis, two of them would vanish and leave
    // "25 mg". So does "10**9/L" a power.
    [STAR]: {
      tokenize(effects, ok, nok) {
        const { previous } = this
        const endBefore = (test: typeof isWordCode) => (next: number | null) => {
          effects.exit('data')
          return test(next) ? ok(next) : nok(next)
        }
        return (star) => {
          if (!isWordCode(previous)) return nok(star)
          effects.enter('data')
          effects.consume(star)
          return (next) => {
            if (next !== STAR || !isDigitCode(previous)) return endBefore(isWordCode)(next)
            effects.consume(next)
            return endBefore(isDigitCode)
          }
        }
      },
    },
  },
}

/** The same as a remark plugin, for react-markdown. */
export function remarkClinicalSyntax(this: { data(): object }): void {
  const data: { micromarkExtensions?: Syntax[] } = this.data()
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), clinicalSyntax]
}

/** Keeps "+ ve", "> 3 weeks" and "# femur" from becoming markup, which would lose their signs. */
export function escapeSign(line: string): string {
  const bullet = SIGNED_VALUE.test(line) ? '' : (/^ *([-*]|\d+[.)]) +/.exec(line)?.[0] ?? '')
  const text = line.slice(bullet.length)
  return SIGNED_VALUE.test(text) ? bullet + text.replace(/\S/, '\\$&') : line
}

/** Escapes, line by line, the numbers that are no list: "36. Caries" and "46. Missing" would show as 36 and 37. */
export function numberEscaper(): (line: string) => string {
  const lastByLevel = new Map<number, number>()
  return (line) => {
    const [marker = '', indent = '', digits] = /^( *)(\d+)(?=[.)] )/.exec(line) ?? []
    if (!digits) return line
    // " 9." above "10." is at the same level
    const level = indent.length >> 1
    const [number, last = 0] = [Number(digits), lastByLevel.get(level)]
    const isItem = number === 1 || number === last + 1 || (!last && number < 10)
    if (!isItem) return `${marker}\\${line.slice(marker.length)}`
    lastByLevel.set(level, number)
    return line
  }
}
