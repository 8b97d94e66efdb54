/** An id in the scribe service's format, which a client may offer for a new session. */
export const randomSessionId = () => `sc-${crypto.randomUUID().replaceAll('-', '').slice(0, 28)}`
