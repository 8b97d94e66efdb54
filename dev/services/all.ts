import { account } from './account.ts'
import { devices } from './devices.ts'
import { realtimeDatabase } from './realtime-database.ts'
import { recordingSessions } from './recording-sessions.ts'
import type { Service } from './service.ts'
import { SessionStore } from './session-store.ts'
import { signIn } from './sign-in.ts'
import { updates } from './updates.ts'
import { voiceApi } from './voice-api.ts'

/** Every service, each new for one server. A service is a file of its own beside this one. */
export function services(): Service[] {
  const sessions = new SessionStore()
  return [
    signIn(),
    account(),
    ...recordingSessions(sessions),
    voiceApi(sessions),
    realtimeDatabase(),
    devices(),
    updates(),
  ]
}
