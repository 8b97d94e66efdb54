import { randomUUID } from 'node:crypto'
import { sampleDoctor, sampleDoctors } from '../sample/people.ts'
import type { ServiceRequest } from '../service.ts'

const hour = 3600

export function tokenOf({ headers }: Pick<ServiceRequest, 'headers'>): string {
  return headers['auth'] ?? /^Bearer (\S+)$/.exec(headers['authorization'] ?? '')?.[1] ?? ''
}

/** Tokens are not verified: their claims are trusted as they are. */
export function claimsOf(token: string): Record<string, unknown> {
  try {
    return JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()) as Record<
      string,
      unknown
    >
  } catch {
    return {}
  }
}

/** Tests use plain strings as tokens; those belong to the first sample doctor. */
export const doctorOf = (token: string) =>
  sampleDoctors.find(({ uuid }) => uuid === claimsOf(token)['sub']) ?? sampleDoctor

export function isExpired(token: string): boolean {
  const { exp } = claimsOf(token)
  return typeof exp === 'number' && exp * 1000 < Date.now()
}

/** Same format as the provider's own access tokens. */
export function createToken(sub: string): string {
  const now = Math.floor(Date.now() / 1000)
  return unsignedToken({ sub, iat: now, exp: now + hour, jti: randomUUID() })
}

export function unsignedToken(claims: object): string {
  const parts = [{ alg: 'none', typ: 'JWT' }, claims]
  return [...parts.map((part) => Buffer.from(JSON.stringify(part)).toString('base64url')), 'unsigned'].join(
    '.',
  )
}
