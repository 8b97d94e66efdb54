/*
 * Guards the user's text in two places: a field whose attribute lags behind the typing, and a node
 * whose view throws.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import { buildDefaultEditorExtensions } from '..'
import { openEditor } from '../editor.testing'
import { divNode } from '../schema/div-node'
import { AttributeInput } from './attribute-field'
import { reactNodeView } from './react-node-view'

afterEach(cleanup)

it('keeps typed text until the attribute catches up, and follows a change from outside', () => {
  const field = (value: unknown) => <AttributeInput value={value} onValueChange={() => {}} />
  const { rerender } = render(field('Pulse'))
  const input = screen.getByRole<HTMLInputElement>('textbox')
  fireEvent.change(input, { target: { value: 'PuXlse' } })
  // The attribute is the same as in the first render, so the field sees no outside change and
  // keeps its own text.
  rerender(field('Pulse'))
  expect(input.value).toBe('PuXlse')
  // 98.6 differs from the last stored "Pulse", so it replaces "PuXlse".
  rerender(field(98.6))
  expect(input.value).toBe('98.6')
})

it('keeps the note, and the node, when a view throws', async () => {
  const View = () => {
    throw new Error('Unexpected value')
  }
  const broken = divNode({
    name: 'broken',
    className: 'broken',
    group: 'block',
    content: 'text*',
    addNodeView: reactNodeView(View),
  })
  const { editor } = await openEditor([{ type: 'broken', content: [{ type: 'text', text: 'Kept' }] }], {
    customExtensions: [...buildDefaultEditorExtensions(), broken],
  })
  await act(async () => {})
  // The fallback puts the node's content below its message, hence this order.
  expect(editor.view.dom.textContent).toMatch(/could not be shown.*Kept/)
  expect(editor.state.doc.textContent).toBe('Kept')
})
