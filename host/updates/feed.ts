/*
 * Chooses the base URL of the update feed and appends the folder for the platform.
 */
import type { Reporting } from '../contracts.ts'
import type { HostEnvironment } from '../environment.ts'
import { readHostEnv } from '../web-server/env-file.ts'

/** The update feed's URL. A clinic can override it in host.env. */
export function updateFeedUrl(environment: HostEnvironment, reporting: Reporting): string {
  const { platform, arch, settings } = environment
  const configured = readHostEnv(environment).get('UPDATES_BASE_URL')?.trim()
  // `canParse` has to come first, since `new URL` throws on text such as `clinic`.
  const isSecure = !!configured && URL.canParse(configured) && new URL(configured).protocol === 'https:'
  if (configured && !isSecure) reporting.reportEvent('updates_base_url_invalid', { configured })
  const base = isSecure ? configured.replace(/\/+$/, '') : settings.updatesBaseUrl
  return `${base}/${platform === 'darwin' && arch === 'x64' ? 'latest-universal' : 'latest'}/`
}
