/** The message of a caught value, which may not be an Error. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** The message of an Error, or else the fallback. For user-facing text. */
export const messageOf = (error: unknown, fallback = 'Unknown error'): string =>
  (error instanceof Error && error.message) || fallback
