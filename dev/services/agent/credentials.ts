import { randomUUID } from 'node:crypto'
import { doctorOf } from '../sign-in/tokens.ts'

export interface AgentUser {
  user_id: string
  level: 'user' | 'guest'
}

/** The platform's own tokens. A session token works until a test expires it. */
export class Credentials {
  private readonly sessionTokens = new Map<string, AgentUser>()
  private readonly refreshTokens = new Map<string, AgentUser>()

  /** A doctor always gets the same user id. Without a token that is the first sample doctor's, as a guest. */
  exchange(doctorToken = '') {
    return this.issue({
      user_id: `agent-user-${doctorOf(doctorToken).oid}`,
      level: doctorToken ? 'user' : 'guest',
    })
  }

  refresh(refreshToken = '') {
    const user = this.refreshTokens.get(refreshToken)
    return user && this.issue(user)
  }

  userOf(sessionToken: string): AgentUser | undefined {
    return this.sessionTokens.get(sessionToken)
  }

  expireSessionTokens(): void {
    this.sessionTokens.clear()
  }

  revokeAll(): void {
    this.sessionTokens.clear()
    this.refreshTokens.clear()
  }

  private issue(user: AgentUser) {
    const tokens = { sess_token: `sess-${randomUUID()}`, refresh_token: `refresh-${randomUUID()}` }
    this.sessionTokens.set(tokens.sess_token, user)
    this.refreshTokens.set(tokens.refresh_token, user)
    return { ...tokens, ...user, expires_in: 900 }
  }
}
