/*
 * Renders sample answers from the agent and compares what the doctor sees and copies with what the
 * agent wrote. The cases cover reference chips, dose text that looks like markdown, list
 * numbering, markers cut off mid-stream, and the failure banner. The block test guards the
 * splitting of an answer, where each part is rendered by itself and must add up to the same page.
 */
import { cleanup, render, screen } from '@testing-library/react'
import Markdown from 'react-markdown'
import { afterEach, expect, it } from 'vitest'
import { AskAiAnswer } from './answer'
import { linkReferences, splitBlocks, stripReferenceMarkup } from './answer-text'
import { AskAiFailureBanner } from './reply-status'
import type { AskAiReference } from './types'

afterEach(cleanup)

const references: AskAiReference[] = [{ id: 'hb', kind: 'record', icon: 'lab', label: 'Blood count' }]

it('shows references as chips, and no images or links', () => {
  // The chip adds no text, the unknown reference and the link vanish with their labels, and the
  // image leaves its alt text. The two spaces after "Low" are those on either side of the dropped
  // link. Raw HTML stays visible as plain text.
  const text =
    'Low{{r:hb}}{{r:other}} [here](https://x.test) ![a chart](https://x.test/?q=Ravi) <img src="https://x.test">'
  const { container } = render(<AskAiAnswer text={text} references={references} animate />)
  expect(screen.getByRole('button', { name: 'Blood count' })).toBeTruthy()
  expect(container.querySelector('a, img')).toBeNull()
  expect(container.textContent).toBe('Low  a chart <img src="https://x.test">')
})

it.each([
  '2*5 mg in the morning and 1*5 mg at night',
  'गोली*2 सुबह, गोली*3 शाम',
  '+ ve for NS1',
  '> 90 % on room air',
  '5~10 mg, then 20~30 mg',
  'WBC 5*10**9/L, platelets 200*10**9/L',
  'Morning: Amlodipine 5 mg\nNight: Aspirin 75 mg',
])('shows and copies %j as the agent wrote it', (text) => {
  const { container } = render(<AskAiAnswer text={text} references={[]} />)
  // The last case has one newline and so needs one br; the others need none. The newline must also
  // stay in the text, as textContent skips a br.
  expect(container.querySelectorAll('br')).toHaveLength(text.split('\n').length - 1)
  expect([container.textContent, stripReferenceMarkup(text)]).toEqual([text, text])
})

it('keeps the numbers of a list that leaves some out', () => {
  render(<AskAiAnswer text={'Change these:\n\n2. Aspirin\n5. Zinc\n   1. Daily'} references={[]} />)
  // An li without a value attribute reports 0, so the nested item keeps its default numbering.
  expect(screen.getAllByRole('listitem').map((item) => (item as HTMLLIElement).value)).toEqual([2, 5, 0])
})

it('never shows a partial marker while it streams in', () => {
  const text = 'Low {{r:hb}}'
  // Starts after "Low " and stops one character short, so every prefix holds an incomplete marker
  // or none.
  for (let length = 4; length < text.length; length++)
    expect(linkReferences(text.slice(0, length), references)).toBe('Low ')
})

it('copies plain text', () => {
  expect(stripReferenceMarkup('**Paracetamol** 650 mg {{r:hb}} \n__Rest__\n')).toBe(
    'Paracetamol 650 mg\nRest',
  )
})

it.each([
  ['One\n\nTwo\n\n# Three', 3],
  ['Intro\n1. a\n\n1. b\n\n   more of b\n\nAfter', 2],
  ['```\ncode\n\nmore code\n```\n\nAfter', 2],
])('renders %j the same block by block as in one piece', (markdown, count) => {
  // Markdown puts a newline between top-level blocks, so the parts are joined with one to match.
  const html = (blocks: string[]) =>
    blocks.map((block) => render(<Markdown>{block}</Markdown>).container.innerHTML).join('\n')
  expect(splitBlocks(markdown)).toHaveLength(count)
  expect(html(splitBlocks(markdown))).toBe(html([markdown]))
})

it.each([
  ['closed', 2, true, 'This chat is closed, please start a new session.New chat'],
  ['offline', 2, true, 'You’re offline. Ask AI will retry when you’re back.Retry now'],
  ['upload', 2, false, 'A file couldn’t be uploaded, so nothing was sent.Retry'],
  ['stalled', 2, true, 'Still can’t reach Ask AI. Try again in a moment.Retry'],
  ['stalled', 1, false, 'Ask AI didn’t respondRetry'],
] as const)('explains a %s reply after %i tries', (failureKind, failedTries, hasText, text) => {
  render(<AskAiFailureBanner {...{ failureKind, failedTries, hasText }} onRetry={() => {}} />)
  expect(screen.getByRole('alert').textContent).toBe(text)
})
