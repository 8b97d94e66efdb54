/*
 * Drives the kit's controls as a user would, with clicks and keys, and checks the values they
 * report and the roles and names they expose. Most tests render one control with a mocked
 * callback. The tag test instead wraps its control in a small stateful parent, because the control
 * reports a new list but does not store it. The tip test needs no rendering, as the placement is a
 * plain calculation.
 */
import { screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { renderInKit } from '../kit.testing'
import { TabLoadError } from '../pieces/states'
import { DateField } from './date-field'
import { OverflowMenu, type OverflowMenuItem } from './overflow-menu'
import { MultiSelect, SearchSelect } from './selects'
import { placeTip } from './tooltip'

/**
 * getByRole throws unless exactly one element matches, so a bare call such as button('2 tags
 * selected') is an assertion in itself.
 */
const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name })
const option = (name: string) => screen.getByRole<HTMLButtonElement>('option', { name })

it('offers the days from the first to the last allowed one', async () => {
  const onChange = vi.fn()
  renderInKit(
    <DateField label="From" value="2025-03-10" min="2025-03-05" max="2025-03-20" onChange={onChange} />,
  )
  await userEvent.click(button('From'))
  const days = [4, 5, 20, 21].map((day) => button(new RegExp(`March ${day},`)))
  expect(days.map((day) => day.disabled)).toEqual([true, false, false, true])
  // Index 2 is the 20th, the last allowed day, so this also proves that the upper limit is
  // inclusive.
  await userEvent.click(days[2]!)
  expect(onChange.mock.calls).toEqual([['2025-03-20']])
  expect(screen.queryByRole('dialog')).toBeNull()
})

it('searches a select, and clears it when its choice is chosen again', async () => {
  const onChange = vi.fn()
  const options = ['Scan', 'Invoice'].map((label) => ({ value: label, label }))
  renderInKit(<SearchSelect value="Scan" options={options} onChange={onChange} />)
  await userEvent.click(button('Scan'))
  // Nothing clicks the search box first, so opening the list must have put the focus there. The
  // query is trimmed and lower-cased to "sc", which leaves "Scan" as the single option.
  await userEvent.keyboard(' SC')
  await userEvent.click(screen.getByRole('option'))
  expect(onChange.mock.calls).toEqual([[null]])
})

it('adds new tags up to the maximum, but none that differs only in case', async () => {
  function Tags() {
    const [tags, setTags] = useState(['chest'])
    return <MultiSelect allowCreate max={2} value={tags} options={['heart']} onChange={setTags} />
  }
  renderInKit(<Tags />)
  await userEvent.click(button('1 tag selected'))
  // "Chest" equals the existing "chest" apart from case, so Enter adds nothing and the text stays
  // in the box. The next keys extend it to "Chest pain ", which is trimmed before it is added.
  await userEvent.keyboard('Chest{Enter}')
  screen.getByText('No data')
  await userEvent.keyboard(' pain {Enter}')
  button('2 tags selected')
  // Two tags reach the maximum, so an option that is not chosen can no longer be picked.
  expect(option('heart').disabled).toBe(true)
  await userEvent.click(button('Remove Chest pain'))
  button('1 tag selected')
})

it('keeps a sub-panel’s state under a pushed panel, and its clicks from the row around it', async () => {
  const [onRowClick, onSelect] = [vi.fn(), vi.fn()]
  const items: OverflowMenuItem[] = [
    { key: 'delete', label: 'Delete', onSelect },
    { key: 'tags', label: 'Tags', subPanel: ({ push }) => <input onKeyUp={() => push('On top')} /> },
  ]
  renderInKit(
    <div role="presentation" onClick={onRowClick}>
      <OverflowMenu items={items} />
    </div>,
  )
  await userEvent.click(button('More options'))
  await userEvent.click(screen.getByText('Tags'))
  await userEvent.type(screen.getByRole('textbox'), 'x')
  // Queries by role skip hidden elements, so null here means hidden, not unmounted.
  expect(screen.queryByRole('textbox')).toBeNull()
  await userEvent.click(button('Back'))
  expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('x')
  await userEvent.click(button('Back'))
  await userEvent.click(screen.getByText('Delete'))
  expect([onSelect.mock.calls.length, onRowClick.mock.calls.length]).toEqual([1, 0])
})

it('keeps a tip inside the window with its arrow on the text', () => {
  // This leaves 71 pixels under the text, one less than the 72 needed, so the tip goes above it.
  const bottom = window.innerHeight - 71
  // The text's centre is 20, but the tip's centre can't be below 8 + 130 = 138, so the arrow moves
  // by 20 - 138 = -118. The bottom is 91 + 10 = 101, measured from the window's lower edge.
  expect(placeTip({ left: 0, width: 40, top: bottom - 20, bottom })).toEqual({
    style: { left: 138, bottom: 101 },
    isBelow: false,
    arrowOffset: -118,
  })
})

it('retries once for a double click', async () => {
  // The promise never settles, so the button is still waiting when it is checked.
  const onRetry = vi.fn(() => new Promise(() => {}))
  renderInKit(<TabLoadError onRetry={onRetry} />)
  await userEvent.dblClick(button('Retry'))
  expect(button('Retrying…').disabled).toBe(true)
  expect(onRetry).toHaveBeenCalledOnce()
})
