/*
 * Drives the multi-select through a small stateful parent, as a user would, and reads the
 * selection back from the labels of the remove buttons.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, expect, test } from 'vitest'
import { OptionMultiSelect } from './option-multi-select'

const options = ['Hindi', 'Tamil', 'Telugu'].map((name) => ({ id: name.toLowerCase(), name }))

function Languages() {
  // The saved name differs from the option's, so finding the button by "Hindi" proves that the
  // current name is shown.
  const [selected, setSelected] = useState([{ id: 'hindi', name: 'Before it was renamed' }])
  return (
    <OptionMultiSelect
      options={options}
      selected={selected}
      onSelectionChange={setSelected}
      maxSelections={2}
    />
  )
}

const listed = () => screen.getAllByRole('option').map((option) => option.textContent)
const choose = (name: string) => fireEvent.click(screen.getByRole('option', { name: new RegExp(name) }))
const chosen = () =>
  screen
    .queryAllByRole('button', { name: /^Remove /, hidden: true })
    .map((cross) => cross.getAttribute('aria-label'))

afterEach(cleanup)

// With a limit of 2, Hindi and Telugu fill the selection, so Tamil is refused. Removing Hindi
// frees a place, and Tamil is then added at the end.
test('filters by name, and enforces the selection limit', () => {
  render(<Languages />)
  fireEvent.click(screen.getByRole('button', { name: 'Hindi' }))
  fireEvent.change(screen.getByPlaceholderText('Search...'), { target: { value: 'TE' } })
  expect(listed()).toEqual(['Telugu'])
  choose('Telugu')
  fireEvent.change(screen.getByPlaceholderText('Search...'), { target: { value: '' } })
  choose('Tamil')
  expect(chosen()).toEqual(['Remove Hindi', 'Remove Telugu'])
  choose('Hindi')
  choose('Tamil')
  expect(chosen()).toEqual(['Remove Telugu', 'Remove Tamil'])
})
