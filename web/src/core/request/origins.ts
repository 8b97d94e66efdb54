import { belongsToDomain } from '@common/maker-url.ts'
import { currentHosts } from '@/core/hosts'
import { settings } from '@/core/settings'

/** Presigned storage URLs carry their own authorisation, and must get no token. */
export const isObjectStorage = (url: string) => url.includes(settings.objectStorageSuffix)

/** Whether the doctor's access token may be sent to this URL, which is only true for the maker's services. */
export function takesAccessToken(url: string): boolean {
  if (isObjectStorage(url) || !URL.canParse(url)) return false
  const { origin } = new URL(url)
  const services = [...Object.values(currentHosts()), settings.agentHost]
  return (
    services.some((service: string) => URL.canParse(service) && new URL(service).origin === origin) ||
    belongsToDomain(url, settings.makerDomain)
  )
}
