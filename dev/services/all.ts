import type { Service } from './service.ts'

/** Every service, each new for one server. A service is a file of its own beside this one. */
export function services(): Service[] {
  return []
}
