/** What a caught failure says; anything can be thrown. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** The message of an Error, else the fallback: for texts that a person reads. */
export const messageOf = (error: unknown, fallback = 'Unknown error'): string =>
  (error instanceof Error && error.message) || fallback
