/*
 * Runs the page against the real store and counts how often a stubbed screen mounts, which tells a
 * remount from a mere re-render.
 */
import { act, cleanup, render } from '@testing-library/react'
import { useEffect } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useAppStore } from '@/core/store'
import { NewSessionPage } from './new-session-page'

/**
 * Hoisted because vi.mock factories are moved above the other statements of the module.
 */
const screens = vi.hoisted(() => ({ mounted: 0 }))

// A promise that never settles keeps a detected region from reaching the store during a test.
vi.mock('./detect-user-region', () => ({ detectUserRegion: () => new Promise(() => {}) }))
vi.mock('../page/session-screen', () => ({
  SessionScreen: () => {
    useEffect(() => {
      screens.mounted++
    }, [])
    return null
  },
}))

const setRecording = (id: string) => act(() => useAppStore.getState().setRecordingSessionId(id))
const startFromHost = () => act(() => void window.dispatchEvent(new Event('scribe:start-new-session')))

beforeEach(() => {
  screens.mounted = 0
  useAppStore.getState().clearRecordingSessionId()
  render(<NewSessionPage />)
})
afterEach(cleanup)

test('keeps its screen when its session gets an id, and remounts when that session ends', () => {
  setRecording('one')
  expect(screens.mounted).toBe(1)
  setRecording('')
  expect(screens.mounted).toBe(2)
})

test("remounts on the host's start only while there is no session to clear", () => {
  startFromHost()
  expect(screens.mounted).toBe(2)
  // Going from no id to 'one' keeps the screen, so the count stays at 2, and the host's start is
  // then ignored. Only the change to 'two' makes it 3.
  setRecording('one')
  startFromHost()
  expect(screens.mounted).toBe(2)
  setRecording('two')
  expect(screens.mounted).toBe(3)
})
