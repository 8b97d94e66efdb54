/*
 * Turns typed shorthand into dosing frequencies: slots such as "1-0-1", counts per period and
 * intervals. Four rules each recognise one way of writing numbers and return labels, or undefined
 * to let the next rule try. A label is complete when the text settles its unit or slots; otherwise
 * the possible readings are offered as suggestions. The catalogue supplies the worded forms and,
 * through its aliases, replaces some labels that the rules make.
 */
import { createOptionEngine, entriesOf, ruleResult, type RuleResult } from './option-engine'
import { countOf, period, periodNamed, type Period } from './periods'

/**
 * Hour and day are constants because the rules compare units by identity; a second, equal period
 * object would not match.
 */
const hour = period('hour', 72, 'h hr hrs hour hours hrly hourly')
const day = period('day', 90, 'd day days daily')
/**
 * A lone "m" is no unit here, unlike in the duration engine, so "q2m" gets nothing from the rules.
 */
const periods = [
  hour,
  day,
  period('week', 52, 'w wk wks week weeks weekly'),
  period('month', 24, 'mo month months monthly'),
]

/**
 * Position is meaning: the label for n times a day is at index n - 1. The texts must equal the
 * catalogue's labels below, or the rules' results would no longer find their entries.
 */
const timesADay = ['Once a day (OD)', 'Twice a day (BD)', 'Thrice a day (TDS)', 'Four times a day (QID)']

/**
 * A count of one drops the number: "Every day", not "Every 1 day". Past the unit's limit, such as
 * 80 hours against 72, there is no label.
 */
function intervalLabel(count: number, unit: Period): string | undefined {
  const counted = countOf(count, unit)
  return counted && `Every ${count === 1 ? unit.name : counted}`
}

/**
 * Accepts 1 to 12 for whichever unit. Only days have named labels, up to four; five gives "5 times
 * a day", which the catalogue lists as an alias.
 */
function timesLabel(count: number, unit: Period): string | undefined {
  if (count < 1 || count > 12) return undefined
  return (unit === day ? timesADay[count - 1] : undefined) ?? `${count} times a ${unit.name}`
}

/**
 * Accepts three or four slots of 0 or 1. The back-reference demands the same separator throughout,
 * so "101" and "1 0 1" both become "1-0-1", but "1-01" is refused.
 */
function slotRule(query: string): RuleResult | undefined {
  const slots = query.replace(/\D/g, '').split('').join('-')
  // Between all digits or none: "0-0-10" is 10 units of insulin at night, not 0-0-1-0
  if (/^[01]([ \-/.]?)[01](\1[01]){1,2}$/.test(query))
    return slots === '0-0-0' ? undefined : ruleResult(true, slots)
  // Two slots leave the night dose open, so "1-0" offers "1-0-0" and "1-0-1". The separator is
  // required here, which leaves a plain "10" to the bare number rule.
  return /^[01][ \-/.][01]$/.test(query) ? ruleResult(false, `${slots}-0`, `${slots}-1`) : undefined
}

function intervalRule(query: string): RuleResult | undefined {
  const [, digits, word] = /^(?:q|every|evry) ?(\d{1,3}) ?([a-z]*)$/.exec(query) ?? []
  if (!digits) return undefined
  const count = Number(digits)
  // Without a unit, hours and days are both possible: "q5" gives "Every 5 hours" and "Every 5
  // days", while "q80" gives only days.
  if (!word) return ruleResult(false, intervalLabel(count, hour), intervalLabel(count, day))
  const unit = periodNamed(word, periods)
  return unit && ruleResult(true, intervalLabel(count, unit))
}

function timesRule(query: string): RuleResult | undefined {
  // "x3" has no unit, so its word is undefined; "3x" leaves it empty. Both mean per day below, as
  // an incomplete result.
  const [, digits, word] =
    /^x ?(\d\d?)$/.exec(query) ??
    /^(\d\d?) ?(?:times|time|x|t) ?(?:a|per|each|\/)? ?([a-z]*)$/.exec(query) ??
    []
  if (!digits) return undefined
  if (!word) return ruleResult(false, timesLabel(Number(digits), day))
  const unit = periodNamed(word, periods)
  // Hours are refused, so "3 times per hour" gets no label.
  return unit && unit !== hour ? ruleResult(true, timesLabel(Number(digits), unit)) : undefined
}

function bareNumberRule(query: string): RuleResult | undefined {
  if (!/^\d\d?$/.test(query)) return undefined
  const count = Number(query)
  const everyHours = intervalLabel(count, hour)
  // Small numbers are read as times a day first: "3" gives "Thrice a day (TDS)", then "Every 3
  // hours". "0" has no label in either reading.
  if (count <= 4) return ruleResult(false, timesLabel(count, day), everyHours)
  // From 5 the interval leads, and from 7 it stands alone: "8" gives only "Every 8 hours".
  return ruleResult(false, everyHours, count <= 6 ? timesLabel(count, day) : undefined)
}

export const frequencyEngine = createOptionEngine({
  familyOrder: ['slot', 'daily', 'interval', 'periodic', 'prn', 'timed'],
  familyLabel: {
    slot: 'Slot',
    daily: 'Times a',
    interval: 'Every',
    periodic: 'Periodic',
    prn: 'As needed',
    timed: 'Time of day',
  },
  defaults: [
    '1-0-0',
    '0-0-1',
    '1-0-1',
    '1-1-1',
    ...timesADay,
    'Every 6 hours',
    'Every 8 hours',
    'Every 12 hours',
    'SOS',
  ],
  entries: [
    ...entriesOf('slot', {
      '1-0-0': '100, morning only, om',
      '0-0-1': '001, night only, on',
      '1-0-1': '101, morning and night',
      '1-1-1': '111',
      '0-1-0': '010, afternoon only',
      '1-1-0': '110',
      '0-1-1': '011',
      '1-1-1-1': '1111',
    }),
    ...entriesOf('daily', {
      'Once a day (OD)': 'od, o.d, once daily, once a day, 1 time a day, daily, every day, per day, qday',
      'Twice a day (BD)': 'bd, b.d, bid, b.i.d, twice daily, twice a day, 2 times a day, x2, 2x',
      'Thrice a day (TDS)':
        'tds, t.d.s, tid, t.i.d, thrice daily, three times a day, three times daily, 3 times a day, x3, 3x',
      'Four times a day (QID)': 'qid, q.i.d, qds, four times daily, 4 times a day, x4, 4x',
      'Five times a day': '5 times a day, x5, 5x',
      'Once a week': 'weekly, qwk, once weekly, 1 time a week, per week',
      'Twice a week': 'biweekly, 2 times a week, twice weekly',
      'Thrice a week': '3 times a week, three times a week',
      'Once a month': 'monthly, qmo, once monthly, per month',
      'Twice a month': '2 times a month, twice monthly',
      'Once a year': 'yearly, annually, once yearly',
    }),
    ...entriesOf('interval', {
      'Every 6 hours': 'q6h, q6, 6 hourly',
      'Every 8 hours': 'q8h, q8, 8 hourly',
      'Every 12 hours': 'q12h, q12, 12 hourly',
      'Every 4 hours': 'q4h, q4, 4 hourly',
      'Every 24 hours': 'q24h, q24, 24 hourly',
      'Every 2 hours': 'q2h, q2, 2 hourly',
      'Every 3 hours': 'q3h, q3, 3 hourly',
      'Every 3 days': 'q3d',
      'Every 2 weeks': 'fortnightly, q2wk, every fortnight',
    }),
    ...entriesOf('periodic', {
      'Every other day (EOD)':
        'eod, qod, alternate day, alternate days, alt day, every 2 days, every second day, q2d',
    }),
    ...entriesOf('prn', {
      SOS: 'prn, p.r.n, as needed, when required, as required, if needed, if required, sos',
      'STAT (immediately)': 'stat, immediately, at once, now',
    }),
    ...entriesOf('timed', {
      'At bedtime (HS)': 'hs, h.s, qhs, nocte, at night, night, bed, bedtime, before sleep',
    }),
  ],
  // The rules' patterns don't overlap, so a query that one rule matches but refuses, such as
  // "0-0-0", gets no label from the later ones.
  rules: (query) => slotRule(query) ?? intervalRule(query) ?? timesRule(query) ?? bareNumberRule(query),
  // "7 times a day" and "1-1-0-1" both start with a digit, so the words "times a" tell them apart.
  inferFamily(label) {
    if (/^\d/.test(label)) return label.includes('times a') ? 'daily' : 'slot'
    return label.startsWith('Every') ? 'interval' : 'daily'
  },
})
