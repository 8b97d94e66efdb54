/*
 * Drives the recovery on a small page where `save` lies in `row` and `row` in `main`. Each test
 * takes the focus from `save` in its own way, lets the fake timers run out the grace period, and
 * reads where the focus ended up. Recovery must start before `save` is focused, since `focusin`
 * records the ancestors to fall back on.
 */
import { fireEvent } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { focusMainContent, startFocusRecovery } from './focus-recovery'

const byId = (id: string) => document.getElementById(id)!
let stop: () => void

beforeEach(() => {
  vi.useFakeTimers()
  document.body.innerHTML = `
    <input id="search">
    <main id="main">
      <div id="row"><button id="save"></button><button id="delete"></button></div>
    </main>`
  stop = startFocusRecovery()
  byId('save').focus()
  // Marks a keyboard user; without it no recovery would be scheduled.
  fireEvent.keyDown(byId('save'), { key: 'Enter' })
})
afterEach(() => {
  stop()
  vi.useRealTimers()
})

function remove(id: string) {
  // As in Chromium, which blurs a control as it removes it
  ;(document.activeElement as HTMLElement).blur()
  byId(id).remove()
}

async function focused() {
  await vi.runAllTimersAsync()
  return document.activeElement?.id
}

it('parks the focus on the container, never on the next button, and cleans up afterwards', async () => {
  remove('save')
  expect(await focused()).toBe('row')
  // Blurs `row`, whose listener then drops the tabindex it was lent.
  byId('delete').focus()
  expect(byId('row').hasAttribute('tabindex')).toBe(false)
})

it('moves on to a fallback that loads later', async () => {
  // `row` is disconnected as well, so the next ancestor gets the focus.
  remove('row')
  expect(await focused()).toBe('main')
  byId('main').innerHTML = '<div id="controls" data-focus-fallback></div>'
  await expect.poll(focused).toBe('controls')
})

it('gives the focus back to a button that was disabled while it worked', async () => {
  // The button is disabled before the timer fires, so this blur isn't taken as one on purpose.
  byId('save').blur()
  byId('save').toggleAttribute('disabled')
  expect(await focused()).toBe('row')
  byId('save').toggleAttribute('disabled')
  await expect.poll(focused).toBe('save')
})

it('never takes the focus from a field', async () => {
  remove('save')
  byId('search').focus()
  focusMainContent()
  expect(await focused()).toBe('search')
})

it('leaves the focus alone for a mouse user', async () => {
  fireEvent.pointerDown(byId('save'))
  remove('save')
  focusMainContent()
  await vi.runAllTimersAsync()
  expect(document.activeElement).toBe(document.body)
})
