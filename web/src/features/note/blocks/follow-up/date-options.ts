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

/** The day that an interval leads to, if the whole text is one, such as "After 5 Days", "2 weeks" or "Tomorrow". */
export function isoFromInterval(previousIso: string, text: string, now = new Date()): string {
  const phrase = text.trim().toLowerCase()
  const [date, ...others] = followUpOptionsFor(phrase, now).flatMap((option) =>
    'date' in option && (/\d/.test(phrase) || option.label.toLowerCase() === phrase) ? option.date : [],
  )
  return date && !others.length ? withTimeOf(previousIso, date) : ''
}

/** What is written beside a date without the interval before the first comma: "fasting" in "1 week, fasting". */
export function followUpRemark(text: string): string {
  const [interval = '', ...remark] = text.split(',')
  return (isoFromInterval('', interval) ? remark.join(',') : text).trim()
}

/** The text beside a date moves it only if what stands before the first comma is another interval than before. */
export function isoForChangedInterval(iso: string, previous: string, text: string): string {
  const [before, now] = [previous, text].map((words) => isoFromInterval(iso, words.split(',')[0]!))
  // Counted again on a later day than the visit's, "1 week" would move the date
  return now && now !== before ? now : iso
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
      // A long number would give an invalid date
      .filter(({ date }) => date.getFullYear() <= 9999)
  )
}
