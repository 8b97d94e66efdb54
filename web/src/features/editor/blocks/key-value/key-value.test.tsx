import { act, fireEvent, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { clickInto, openEditor } from '../../editor.testing'
import { sectionOf } from '../blocks.testing'

it('reports a typed label, and moves to the value on Enter unless that ends an IME composition', async () => {
  const { editor, instance, onChange } = await openEditor([
    sectionOf('KEY_VALUE', { items: [{ key: '', value: 'Low salt' }] }),
  ])
  const label = screen.getByRole('textbox', { name: 'Label' })
  await act(async () => {
    fireEvent.pointerDown(label)
    label.focus()
    fireEvent.change(label, { target: { value: 'आहार' } })
  })
  expect(onChange).toHaveBeenCalled()
  expect(instance.getMarkdown()).toContain('**आहार**: Low salt')

  await act(async () => void fireEvent.keyDown(label, { key: 'Enter', isComposing: true }))
  expect(document.activeElement).toBe(label)
  await act(async () => void fireEvent.keyDown(label, { key: 'Enter' }))
  expect(document.activeElement).toBe(editor.view.dom)
  expect(editor.state.selection.$from.nodeBefore?.text).toBe('Low salt')

  // What is typed at once in the value is undone without the label
  await act(async () => editor.view.dispatch(editor.state.tr.insertText(' diet')))
  await act(async () => void editor.commands.undo())
  expect(instance.getMarkdown()).toMatch(/\*\*आहार\*\*: Low salt$/)
})

it('keeps in one line what is typed with Tab after Enter, which leads to a value without a label', async () => {
  const { editor, instance } = await openEditor([
    sectionOf('KEY_VALUE', { items: [{ key: 'LMP', value: '12 May' }] }),
  ])
  await clickInto(editor)
  await act(async () => void editor.chain().focus('end').splitBlock().insertContent('EDD').run())
  await act(async () => void fireEvent.keyDown(editor.view.dom, { key: 'Tab' }))
  await act(async () => void editor.commands.insertContent('16 February'))
  expect(instance.getMarkdown()).toContain('EDD 16 February')
})
