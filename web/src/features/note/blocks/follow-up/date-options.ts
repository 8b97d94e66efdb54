import { counted } from '@common/counted.ts'
import { addDays, addMonths, withTimeOf } from './dates'

/** A phrase with its date, or the text as it was typed. */
export type FollowUpOption = { label: string; date: Date } | { text: string }

const units = [
  { name: 'Day', after: addDays },
  { name: 'Week', after: (date: Date, count: number) => addDays(date, 7 * count) },
  { name: 'Month', after: addMonths },
]

export function followUpOptionsFor(text: string, now: Date): FollowUpOption[] {
  const phrases = ['Today', 'Tomorrow', 'Day After Tomorrow'].map((label, days) => ({
    label,
    date: addDays(now, days),
  }))
  const query = text.trim().toLowerCase()
  if (!query) return phrases.slice(1)
  return [
    ...intervalPhrases(query, now),
    ...phrases.filter(({ label }) => label.toLowerCase().startsWith(query)),
    { text: text.trim() },
  ]
}

const INTERVAL =
  /^(?:(?:day after )?tomorrow|today|(?:next|(?:(?:after|in)\s+)?(?:\d+(?:\s*(?:-|–|to)\s*\d+)?|an?|one|two|three|four|six))\s*(?:day|week|month|year)s?)\b/i

/** What makes another date of an interval, as in "1 week after surgery" */
const CONTINUES_INTERVAL =
  /^\s*([-–]|(and\s+)?\d|(after|before|prior|following|later than|from(?! (now|today)\b)|of|post\w*|since|to)\b)/i

/** A remark may follow, as in "1 week, fasting" or "1 week with reports" */
function phraseOf(interval: string): string {
  const phrase = interval.split(/[,;(]/, 1)[0]!.trim()
  const counted = INTERVAL.exec(phrase)?.[0] ?? phrase
  return CONTINUES_INTERVAL.test(phrase.slice(counted.length)) ? phrase : counted
}

const datesOf = (phrase: string, now: Date) =>
  followUpOptionsFor(phrase, now).flatMap((option) =>
    'date' in option && (/\d/.test(phrase) || option.label.toLowerCase() === phrase.toLowerCase())
      ? option.date
      : [],
  )

/** The date that an interval now leads to. Empty if the interval can't be read. */
export function isoFromInterval(previousIso: string, text: string, now = new Date()): string {
  const dates = datesOf(phraseOf(text), now)
  return dates.length === 1 ? withTimeOf(previousIso, dates[0]!) : ''
}

/** What else was written beside a date: "fasting" in "1 week, fasting". The interval itself counted to that date. */
export function followUpRemark(interval: string): string {
  const text = interval.trim()
  const phrase = phraseOf(text)
  const rest = datesOf(phrase, new Date()).length ? text.slice(phrase.length) : text.replace(INTERVAL, '')
  return rest.replace(/^\s*((from (now|today)|later(?! than))\b)?[\s,;]*/i, '')
}

/** The date once the interval beside it has changed. Other words, such as "with reports", are a remark and keep it. */
export function isoForChangedInterval(iso: string, previous: string, interval: string): string {
  const [before, now] = [previous, interval].map((text) => isoFromInterval(iso, text))
  // Counted again on a later day than the visit's, "1 week" would move the date
  if (iso && before === now) return iso
  return now || (interval.trim() && before ? '' : iso)
}

function intervalPhrases(query: string, now: Date): FollowUpOption[] {
  const [, digits, word = ''] = /^(?:(?:after|in)\s+)?(\d+)\s*([a-z]*)$/.exec(query) ?? []
  if (!digits) return []
  const count = Number(digits)
  return (
    units
      .filter(({ name }) => `${name.toLowerCase()}s`.startsWith(word))
      .map(({ name, after }) => ({
        label: `After ${counted(count, name)}`,
        date: after(now, count),
      }))
      // A phone number typed here would give an invalid date
      .filter(({ date }) => date.getFullYear() <= 9999)
  )
}
