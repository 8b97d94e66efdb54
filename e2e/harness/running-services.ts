import type { ServicesServer } from '@services/server.ts'

/** The services that this test file has started. */
export const runningServices = new Set<ServicesServer>()
