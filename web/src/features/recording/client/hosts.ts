import { settings } from '@/core/settings'

/** The client's own host table: a base URL for each role of the calls below it. */
export interface ScribeHosts {
  voiceV1: string
  voiceV2: string
  voiceV3: string
  /** The main API host. */
  nalvoHost: string
  /** The doctor-profile service. */
  torlinHost: string
}

/** "PROD" selects the production hosts, anything else those of development. */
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
