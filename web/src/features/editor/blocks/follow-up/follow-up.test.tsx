/*
 * Drives the follow-up block in a mounted editor by keys, clicks and transactions, and checks date
 * text, interval and stored date together, since a change to one often has to change the others.
 * openFollowUp places the caret in the date text and adds row, which reads those three afresh on
 * each call. Today is fixed at Tuesday, 5 March 2024, so relative dates can be written out.
 */
import { act, fireEvent, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { leave } from '../../editor.testing'
import { openNote, sectionOf } from '../blocks.testing'

// Months count from 0, so 2 is March. Only Date is faked: real timers keep running, and waiting
// for the interface does not hang.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: new Date(2024, 2, 5) }))
afterEach(() => void vi.useRealTimers())

async function openFollowUp(payload = {}) {
  const note = await openNote(sectionOf('FOLLOW_UP', payload))
  await note.placeCaret('followUpDateText')
  // The order is date text, interval, stored ISO date; the expected rows below follow it.
  const row = (): unknown[] => [
    ...note.texts('followUpDateText'),
    ...note.texts('followUpInterval'),
    note.attrs('followUpDateRow')[0]!.isoDate,
  ]
  return { ...note, row }
}

// Counted from 5 March, "2 w" is 14 days on, the 19th. In the empty field, Enter takes the first
// option, ArrowUp goes round to the last, and Tab alone chooses nothing. "9/4/24" puts the day
// first and gives 9 April. After Escape the list is gone, so Enter moves to the next field instead
// of choosing a date.
it.each([
  [['2 w', '{Tab}'], ['Tue, 19 Mar 24', 'After 2 Weeks', '2024-03-19'], 'followUpField'],
  [['{ArrowUp}', '{Enter}'], ['Thu, 7 Mar 24', 'Day After Tomorrow', '2024-03-07'], 'followUpDateText'],
  [['{Tab}'], ['', '', ''], 'followUpField'],
  [['{ArrowUp}', '{Tab}'], ['Thu, 7 Mar 24', 'Day After Tomorrow', '2024-03-07'], 'followUpField'],
  [
    ['{Enter}', 'with reports'],
    ['Wed, 6 Mar 24', 'Tomorrow, with reports', '2024-03-06'],
    'followUpInterval',
  ],
  [['{Enter}', '2D echo'], ['Wed, 6 Mar 24', 'Tomorrow, 2D echo', '2024-03-06'], 'followUpInterval'],
  [['{Enter}', ' fasting'], ['Wed, 6 Mar 24', 'Tomorrow, fasting', '2024-03-06'], 'followUpInterval'],
  [['{Enter}', ',', ' fasting'], ['Wed, 6 Mar 24', 'Tomorrow, fasting', '2024-03-06'], 'followUpInterval'],
  [['9/4/24'], ['9/4/24', '', '2024-04-09'], 'followUpDateText'],
  [['Day 5', '{Tab}'], ['Day 5', '', ''], 'followUpField'],
  [['{Escape}', '{Backspace}', '{Delete}', '{Enter}'], ['', '', ''], 'followUpField'],
])('handles the keys %j', async (keys, row, caret) => {
  const note = await openFollowUp()
  await note.keys(...keys)
  expect([note.row(), note.caretIn()]).toEqual([row, caret])
})

it('lets an input method write beside a chosen date', async () => {
  const note = await openFollowUp()
  await note.keys('{Enter}')
  await act(async () => void fireEvent.compositionStart(note.editor.view.dom))
  // An input method changes the document without passing through handleTextInput, so the words
  // come as a plain transaction at the caret, behind the chosen date. They have to end up in the
  // interval all the same.
  await act(async () => note.editor.view.dispatch(note.editor.state.tr.insertText('खाली पेट')))
  expect(note.row()).toEqual(['Wed, 6 Mar 24', 'Tomorrow, खाली पेट', '2024-03-06'])
})

it('shows the right weekday when only the day is changed', async () => {
  const note = await openFollowUp({ date: '2024-03-12', interval: '1 week' })
  // The text starts one position inside its node and "Tue, " is five characters long, so the
  // selection covers just "12". The stale weekday then has to be corrected from Tue to Thu, and "1
  // week" has to go because it led to the old date.
  const from = note.find('followUpDateText')[0]!.pos + 1 + 'Tue, '.length
  await act(async () => void note.editor.commands.setTextSelection({ from, to: from + 2 }))
  await note.keys('1', '4')
  expect(note.row()).toEqual(['Thu, 14 Mar 24', '', '2024-03-14'])
})

it('shows the right weekday when the year is typed in full', async () => {
  const note = await openFollowUp({ date: '2027-01-06' })
  const { pos } = note.find('followUpDateText')[0]!
  const to = pos + 1 + 'Wed, 6 Jan 27'.length
  await act(async () => void note.editor.commands.setTextSelection({ from: to - 2, to }))
  // After "2" and "0" the text ends in " 20", which already reads as the complete year 2020. The
  // next digit must still continue the year and not be moved to the interval as a remark.
  await note.keys('2', '0', '2', '7')
  expect(note.row()).toEqual(['Wed, 6 Jan 2027', '', '2027-01-06'])
})

it('offers dates for a digit that replaces the selected text', async () => {
  // "Soon" is text without a date. Replacing it with 5 counts five days from 5 March, which gives
  // Sunday the 10th.
  const note = await openFollowUp({ date: 'Soon' })
  const from = note.find('followUpDateText')[0]!.pos + 1
  await act(async () => void note.editor.commands.setTextSelection({ from, to: from + 'Soon'.length }))
  await note.keys('5', '{Tab}')
  expect(note.row()).toEqual(['Sun, 10 Mar 24', 'After 5 Days', '2024-03-10'])
})

it('keeps the time of day when a day is picked in the calendar', async () => {
  const note = await openFollowUp({ date: '2024-03-12T15:30:00', interval: '1 week' })
  await userEvent.click(screen.getByTitle('Pick a date'))
  await userEvent.click(screen.getByRole('button', { name: /March 20/ }))
  // The interval is cleared because a week no longer leads to the 20th, while 15:30 is carried
  // over from the old value.
  expect(note.row()).toEqual(['Wed, 20 Mar 24', '', '2024-03-20T15:30:00'])
})

// A changed count starts from today: 5 March plus 5 days is the 10th, plus 2 weeks the 19th.
// "after 3 days" is the count already stored, so the 7th stays and does not become the 8th. "After
// 3" is unfinished and "2 weeks after Diwali" counts from another day, so neither moves the date.
it.each([
  ['After 5 Days', 'Sun, 10 Mar 24', '2024-03-10T15:30:00'],
  ['2 weeks', 'Tue, 19 Mar 24', '2024-03-19T15:30:00'],
  ['After 2 Weeks, fasting', 'Tue, 19 Mar 24', '2024-03-19T15:30:00'],
  ['after 3 days', 'Thu, 7 Mar 24', '2024-03-07T15:30:00'],
  ['After 3', 'Thu, 7 Mar 24', '2024-03-07T15:30:00'],
  ['After 3 Days to review reports', 'Thu, 7 Mar 24', '2024-03-07T15:30:00'],
  ['2 weeks after Diwali', 'Thu, 7 Mar 24', '2024-03-07T15:30:00'],
])('counts the date anew when the caret leaves a changed interval: "%s"', async (interval, date, isoDate) => {
  // The visit was a day earlier
  const note = await openFollowUp({ date: '2024-03-07T15:30:00', interval: 'After 3 Days' })
  const from = note.find('followUpInterval')[0]!.pos + 1
  await act(
    async () => void note.editor.commands.setTextSelection({ from, to: from + 'After 3 Days'.length }),
  )
  await note.keys(interval)
  // While the caret is still in the interval the date stays put, so half-typed text cannot move
  // it.
  expect(note.row()).toEqual(['Thu, 7 Mar 24', interval, '2024-03-07T15:30:00'])
  await leave(note.editor)
  expect(note.row()).toEqual([date, interval, isoDate])
  // One undo takes back the typed interval together with the date that followed from it.
  await act(async () => void note.editor.commands.undo())
  expect(note.row()).toEqual(['Thu, 7 Mar 24', 'After 3 Days', '2024-03-07T15:30:00'])
})

it('keeps a chosen date when words are written beside it', async () => {
  const note = await openFollowUp({ date: '2024-03-15' })
  await note.placeCaret('followUpInterval')
  await note.keys('with reports')
  // The words name no interval, so there is nothing to count and the 15th stays.
  expect(note.row()).toEqual(['Fri, 15 Mar 24', 'with reports', '2024-03-15'])
})

// Only the part that states a time span is tied to the old date. "with reports" has none and stays
// whole, "1 week, fasting" loses its first part, and "3 d" leaves nothing.
it.each([
  ['with reports', 'with reports'],
  ['1 week, fasting', 'fasting'],
  ['3 d', ''],
])(
  'clears the interval but no remark when another day is picked: "%s" becomes "%s"',
  async (interval, remark) => {
    const note = await openFollowUp({ date: '2024-03-12', interval })
    await userEvent.click(screen.getByTitle('Pick a date'))
    await userEvent.click(screen.getByRole('button', { name: /March 20/ }))
    expect(note.row()).toEqual(['Wed, 20 Mar 24', remark, '2024-03-20'])
  },
)

it('keeps a remark when another date is typed and chosen from the list', async () => {
  const note = await openFollowUp({ date: '2024-03-12', interval: '1 week, fasting' })
  const from = note.find('followUpDateText')[0]!.pos + 1
  await act(
    async () => void note.editor.commands.setTextSelection({ from, to: from + 'Tue, 12 Mar 24'.length }),
  )
  // The "2" replaces the selected date and " w" continues it. The text is no date now, so the
  // stored one is emptied and "1 week" goes with it, while "fasting" stays and is joined to the
  // new interval on Enter.
  await note.keys('2', ' w')
  expect(note.row()).toEqual(['2 w', 'fasting', ''])
  await note.keys('{Enter}')
  expect(note.row()).toEqual(['Tue, 19 Mar 24', 'After 2 Weeks, fasting', '2024-03-19'])
})

it('pastes several paragraphs as one line, without splitting the block', async () => {
  const note = await openFollowUp({ notes: 'Fasting' })
  await act(async () => note.editor.view.pasteHTML('<p>After</p><ul><li>the scan</li></ul>'))
  // The caret is in the empty date text, which receives both pasted paragraphs joined by a space.
  // textContent puts nothing between fields, hence "scanFasting".
  expect(note.texts('followUp')).toEqual(['After the scanFasting'])
})

it('does not split a field on Enter while some of its text is selected', async () => {
  const note = await openFollowUp({ notes: 'Come fasting' })
  const { pos } = note.find('followUpField')[0]!
  // The text starts at pos + 1, so this selects the "om" of "Come". Enter must neither delete it
  // nor cut the field in two there.
  await act(async () => void note.editor.commands.setTextSelection({ from: pos + 2, to: pos + 4 }))
  await note.keys('{Enter}')
  expect(note.texts('followUpField')).toEqual(['Come fasting'])
})

it('exits the block into the empty paragraph that follows it', async () => {
  const note = await openFollowUp({ interval: 'Soon' })
  await note.keys('{Enter}', '{Enter}')
  // The first Enter goes from the date row to the labelled field, the second out of the block. The
  // document still has two children, so the caret went into the paragraph already there and no new
  // one was added.
  expect([note.caretIn(), note.editor.state.doc.childCount]).toEqual(['paragraph', 2])
})
