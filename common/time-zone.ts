interface WithTemporal {
  Temporal?: { Now: { timeZoneId(): string } }
}

/** The computer's IANA time zone, such as "Asia/Kolkata"; undefined when the runtime can't tell. */
export function timeZoneName(): string | undefined {
  try {
    // The first DateTimeFormat loads locale data, which would delay the first paint. Temporal needs none.
    const { Temporal } = globalThis as WithTemporal
    return (Temporal?.Now.timeZoneId() ?? Intl.DateTimeFormat().resolvedOptions().timeZone) || undefined
  } catch {
    return undefined
  }
}
