/** The computer's IANA time zone, such as "Asia/Kolkata"; undefined when the runtime can't tell. */
export function timeZoneName(): string | undefined {
  try {
    return Intl.DateTimeFormat().resolvedOptions().timeZone || undefined
  } catch {
    return undefined
  }
}
