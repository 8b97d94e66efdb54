import { setAccessToken } from './access-token'
import { settings, type ServiceHosts } from './settings'

/** The base URL of each back-end role, without a trailing "/". */
export interface HostTable {
  NALVO_HOST: string
  NALVO_QIMBO_HOST_V2: string
  NALVO_QIMBO_HOST_V3: string
  FELMAR_HOST: string
  COG_HOST: string
  HUB_HOST: string
  MDB_HOST: string
}

/** The voice API v2 is on the main API host only in production. */
const hostTable = (hosts: ServiceHosts, voiceHost: string): HostTable => ({
  NALVO_HOST: hosts.api,
  NALVO_QIMBO_HOST_V2: `${voiceHost}/voice/api/v2`,
  NALVO_QIMBO_HOST_V3: `${hosts.api}/voice/api/v3`,
  FELMAR_HOST: hosts.profiles,
  COG_HOST: hosts.realtimeTokens,
  HUB_HOST: hosts.hub,
  MDB_HOST: hosts.medicalDatabase,
})

const productionHosts = hostTable(settings.hosts.PROD, settings.hosts.PROD.api)
const otherHosts = hostTable(settings.hosts.DEV, settings.hosts.DEV.voice)

let selected = productionHosts
let clientId = 'scribe-web'

interface HostConfig {
  /** "PROD" selects the production hosts; any other value selects the DEV table. */
  env?: string | undefined
  clientId?: string | undefined
  /** Always replaces the current token: leaving it out clears it. */
  auth_token?: string | undefined
  /** Accepted but not stored: the refresh token stays with the host. */
  refresh_token?: string | undefined
}

export function setHostConfig(config: HostConfig): void {
  if (config.env) selected = config.env === 'PROD' ? productionHosts : otherHosts
  if (config.clientId) clientId = config.clientId
  setAccessToken(config.auth_token)
}

export const getApiHost = () => selected.NALVO_HOST
export const getVoiceApiHost = () => selected.NALVO_QIMBO_HOST_V2
export const getProfilesHost = () => selected.FELMAR_HOST
export const getCogHost = () => selected.COG_HOST
export const getHubHost = () => selected.HUB_HOST
export const getMdbHost = () => selected.MDB_HOST
export const getClientId = () => clientId
/** Every base URL of the selected table, for recognising the maker's services. */
export const currentHosts = (): Readonly<HostTable> => selected
