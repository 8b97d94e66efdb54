/*
 * Checks what the doctor is told in the window and through the system. The notifier is replaced by
 * a list of titles, and fake timers let hours of repeats pass at once. One session has a patient
 * with a name and the other has none, which decides how a message about it begins.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getPlatform } from '../platform'
import { watchToasts } from '../stand-ins.testing'
import { markSessionOnScreen, useAppStore } from '../store'
import { toast } from '../ui'
import { tellDoctor } from '.'

let notifications: string[]

beforeEach(() => {
  vi.useFakeTimers()
  notifications = []
  vi.spyOn(getPlatform().notifier, 'show').mockImplementation(async (title) => void notifications.push(title))
  const { setSessionV2Content } = useAppStore.getState()
  setSessionV2Content('ravi', {
    patient_details: { oid: 'p1', username: 'Ravi Sample', age: 46, biologicalSex: 'M' },
  })
  setSessionV2Content('nobody', {})
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

// The name is added when the session is elsewhere or the message stays. Without a name, "Another
// session" stands in only if the session is elsewhere, so the last row is the bare text.
it.each([
  ['ravi', 'ravi', false, 'Saved'],
  ['ravi', 'nobody', false, 'Ravi Sample: Saved'],
  ['nobody', 'ravi', false, 'Another session: Saved'],
  // Another session may be on screen before it is read
  ['ravi', 'ravi', true, 'Ravi Sample: Saved'],
  ['nobody', 'nobody', true, 'Saved'],
])(
  'tells something about the session "%s" while "%s" is on screen (needs the doctor: %s): %s',
  (sessionId, onScreen, needsDoctor, text) => {
    const toasts = watchToasts()
    const leave = markSessionOnScreen(onScreen)
    tellDoctor({ text: 'Saved', sessionId, needsDoctor })
    leave()
    expect([toasts, notifications]).toEqual([[text], []])
  },
)

it('shows notifications of a loss while nobody uses the window, until it is over', () => {
  const show = vi.spyOn(toast, 'show')
  const lose = (isOver: () => boolean) =>
    tellDoctor({ text: 'No microphone', sessionId: 'ravi', isLosing: true, isOver })
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  // Counts as use of the window, so the first check only sets a timer for 10 seconds later.
  document.dispatchEvent(new KeyboardEvent('keydown'))
  lose(() => false)
  expect([notifications.length, show.mock.lastCall![2]]).toMatchObject([0, { untilDismissed: true }])
  vi.advanceTimersByTime(10_000)
  // Exactly 10 seconds after the key press the window no longer counts as used.
  expect(notifications).toEqual(['No microphone'])
  vi.advanceTimersByTime(3_600_000)
  // One notification and three repeats, two minutes apart; the rest of the hour adds none.
  expect(notifications).toHaveLength(4)

  let isOver = false
  lose(() => isOver)
  isOver = true
  // `isOver` is read again when the store changes, and any change will do. The fifth notification
  // was shown at once, and its timer is cleared here.
  useAppStore.getState().setSessionV2Content('ravi', { phase: 'output' })
  vi.advanceTimersByTime(3_600_000)
  expect(notifications).toHaveLength(5)
})

it('ends the notifications of a message that another one replaces', () => {
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  const lose = (isOver?: () => boolean) =>
    tellDoctor({
      id: 'microphone',
      text: 'No microphone',
      sessionId: 'ravi',
      isLosing: true,
      ...(isOver && { isOver }),
    })
  lose(() => false)
  lose(() => false)
  expect(notifications).toHaveLength(2)
  vi.advanceTimersByTime(3_600_000)
  // Two shown at once and three repeats of the second. Had the first kept its timer, there would
  // be eight.
  expect(notifications).toHaveLength(5)
  // What can't be over, such as a recording that was cut off, is told once
  lose()
  vi.advanceTimersByTime(3_600_000)
  expect(notifications).toHaveLength(6)
})
