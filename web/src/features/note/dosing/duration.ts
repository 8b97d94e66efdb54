/*
 * Turns typed text into treatment durations by pairing a catalogue of labels and aliases with a
 * rule for counts the catalogue lacks. The engine hands the rule a lowercased, single-spaced
 * query. When suggesting, it looks the rule's labels up in the catalogue, and only those without
 * an entry need a family inferred from their wording.
 */
import { createOptionEngine, entriesOf, ruleResult } from './option-engine'
import { countOf, period, periodNamed } from './periods'

const usualPeriods = [
  period('day', 180, 'd day days'),
  period('week', 52, 'w wk wks week weeks'),
  period('month', 36, 'm mo mon month months'),
]
/**
 * Years need a written unit: "2y" gives "2 years", but a bare "2" is read only as days, weeks or
 * months.
 */
const periods = [...usualPeriods, period('year', 10, 'y yr yrs year years')]

/**
 * Aliases also catch labels that the rule makes: "12 months" is an alias, so it is suggested as "1
 * year".
 */
export const durationEngine = createOptionEngine({
  familyOrder: ['days', 'weeks', 'months', 'openEnded'],
  familyLabel: { days: 'Days', weeks: 'Weeks', months: 'Months', openEnded: 'Open ended' },
  defaults: [
    '3 days',
    '5 days',
    '7 days',
    '10 days',
    '1 week',
    '2 weeks',
    '1 month',
    '3 months',
    'As directed',
    'Until next visit',
    'Ongoing/Lifelong',
  ],
  entries: [
    ...entriesOf('days', {
      '1 day': '1d, one day, single day',
      '2 days': '2d, two days',
      '3 days': '3d, three days',
      '5 days': '5d, five days',
      '7 days': '7d, seven days',
      '10 days': '10d, ten days',
      '14 days': '14d, fourteen days',
      '21 days': '21d',
      '30 days': '30d, thirty days',
    }),
    ...entriesOf('weeks', {
      '1 week': '1w, 1wk, one week, a week',
      '2 weeks': '2w, 2wk, two weeks',
      '3 weeks': '3w, 3wk, three weeks',
      '4 weeks': '4w, 4wk, four weeks',
      '6 weeks': '6w, 6wk, six weeks',
    }),
    ...entriesOf('months', {
      '1 month': '1m, 1mo, one month, a month',
      '2 months': '2m, 2mo, two months',
      '3 months': '3m, 3mo, three months, quarterly',
      '6 months': '6m, 6mo, six months, half year',
      '1 year': '1y, 1yr, one year, 12 months, 12m',
    }),
    ...entriesOf('openEnded', {
      'As directed': 'as advised, as per advice, as directed, per advice, as instructed, ad',
      'Until next visit':
        'till next visit, until review, till review, until follow up, till follow up, tnv, next visit, review',
      'Ongoing/Lifelong':
        'lifelong, life long, ongoing, long term, longterm, continue, continuous, indefinitely, chronic, regular',
      'Single dose': 'stat, once only, single, one dose, 1 dose, od only',
    }),
  ],
  rules(query) {
    const [, digits, word] = /^(?:x|for)? ?(\d{1,3}) ?([a-z]*)$/.exec(query) ?? []
    if (!digits) return undefined
    const count = Number(digits)
    // The limits thin out the readings: "40" gives 40 days and 40 weeks, but 40 months exceeds 36.
    // "0" gives no result.
    if (!word) return ruleResult(false, ...usualPeriods.map((unit) => countOf(count, unit)))
    const unit = periodNamed(word, periods)
    return unit && ruleResult(true, countOf(count, unit))
  },
  // Years share the months group, so "2 years" goes there.
  inferFamily(label) {
    if (label.includes('week')) return 'weeks'
    return /month|year/.test(label) ? 'months' : 'days'
  },
})
