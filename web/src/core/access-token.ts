/** The doctor's access token. The refresh token stays with the host. */
let accessToken: string | undefined

export const currentAccessToken = () => accessToken

export function setAccessToken(token: string | undefined): void {
  accessToken = token
}
