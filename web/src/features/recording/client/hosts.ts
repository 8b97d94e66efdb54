import { settings } from '@/core/settings'

/** The base URLs of the services that the client calls. */
export interface ScribeHosts {
  voiceV1: string
  voiceV2: string
  voiceV3: string
  /** The main API host. */
  nalvoHost: string
  /** The doctor-profile service. */
  torlinHost: string
}

/** "PROD" selects the production hosts, anything else the development hosts. */
export function scribeHosts(env: string | undefined): ScribeHosts {
  const { api, doctorProfiles } = settings.hosts[env === 'PROD' ? 'PROD' : 'DEV']
  return {
    voiceV1: `${api}/voice/api/v1`,
    voiceV2: `${api}/voice/api/v2`,
    voiceV3: `${api}/voice/api/v3`,
    nalvoHost: api,
    torlinHost: doctorProfiles,
  }
}
