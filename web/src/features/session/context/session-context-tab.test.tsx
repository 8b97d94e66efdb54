/*
 * Renders the context tab of a new session and checks that opening it is enough to dismiss the
 * message that prepared-elsewhere shows under that session's id. The dismissal may follow the
 * render, hence the wait.
 */
import { render } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { connectStandIns } from '@/core/stand-ins.testing'
import { toast } from '@/core/ui'
import { configureSDK, createSession } from '@/features/recording/engine'
import { SessionContextTab } from './session-context-tab'

it('removes the message about what was typed in this session', async () => {
  await connectStandIns()
  configureSDK()
  const sessionId = (await createSession())!
  const dismiss = vi.spyOn(toast, 'dismiss')
  render(<SessionContextTab sessionId={sessionId} ref={null} />)
  await vi.waitFor(() => expect(dismiss).toHaveBeenCalledWith(`prepared-${sessionId}`), 10_000)
})
