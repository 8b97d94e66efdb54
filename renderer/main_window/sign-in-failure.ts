/** The first match wins. The provider's own reason comes first, since it may contain any words. */
const explanations: [RegExp, string][] = [
  [/authorize error: \S+ \((.+)\)$/s, '$1'],
  [/timeout waiting for authorization/, 'The sign-in was not completed in the browser in time. Try again.'],
  [
    /callback listener failed: localhost:\d+ is .*$/s,
    'Another program is in the way of the sign-in. Restart the computer and try again.',
  ],
  [/failed with status 5\d\d/, 'The sign-in service is having trouble. Try again in a few minutes.'],
  [
    /net::ERR_|socket hang up|ECONN|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|was not answered within/,
    'The sign-in service could not be reached. Check your internet connection and try again.',
  ],
]

/** Puts a common failure in a doctor's words. Others are shown as they are; the host logs every original. */
export function explainSignInFailure(message: string): string {
  for (const [pattern, explanation] of explanations) {
    const match = pattern.exec(message)
    if (match) return match[0].replace(pattern, explanation)
  }
  return message
}
