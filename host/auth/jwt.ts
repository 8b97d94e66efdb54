import { isRecord } from '../../common/is-record.ts'
import { parseJson } from '../../common/parse-json.ts'

/** The claims of a JWT, unverified; null if the string is not a JWT. */
export function readClaims(token: string): Record<string, unknown> | null {
  const claims = parseJson(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString())
  return isRecord(claims) ? claims : null
}

/** The doctor whom an access token belongs to, or null. */
export function doctorIdOf(accessToken: string | null): string | null {
  const id = readClaims(accessToken ?? '')?.['sub']
  return typeof id === 'string' ? id : null
}
