/**
 * The build's settings: host names, keys and URLs. Everything that differs between a development build and a
 * packaged one is here, and nowhere else.
 *
 * Each value can be replaced when the web application is built, by an environment variable (or a line in an `.env`
 * file) named after it: `hosts.PROD.api` is `VITE_HOSTS_PROD_API`, `analytics.token` is `VITE_ANALYTICS_TOKEN`.
 */

/** Base URLs of the maker's services, without a trailing "/". */
export interface ServiceHosts {
  /** Accounts, sessions, notes and templates. */
  api: string
  /** The voice API v2, if it is not on the main API host; unused in the PROD table. */
  voice: string
  /** Patient profiles. */
  profiles: string
  /** Issues the sign-in tokens of the realtime database. */
  realtimeTokens: string
  /** Business, clinic and queue configuration. */
  hub: string
  /** The medical-database search. Must end in "/mdb", which identifies its requests in reports. */
  medicalDatabase: string
  /** Documents of the patients' records. */
  vault: string
  /** Doctor profiles with their print templates. */
  doctorProfiles: string
}

export interface Settings {
  hosts: { PROD: ServiceHosts; DEV: ServiceHosts }
  /** The agent platform, used for partner summaries and the assistant. */
  agentHost: string
  /** The assistant's id on the agent platform. The assistant is off without it. */
  agentId: string
  /** Comma-separated hosts from which the assistant's cards may load images, in addition to the maker's domain. */
  agentPictureHosts: string
  /** The maker's domain: it and its subdomains get the doctor's token. */
  makerDomain: string
  /** The base URL of the maker's extensions in FHIR records. It is only compared, never fetched. */
  fhirExtensionBase: string
  /** Part of every URL of the object storage that recordings are uploaded to. */
  objectStorageSuffix: string
  /** The browser login, for a page that runs without the desktop host. */
  loginHost: string
  /** The web application's own URL in a browser. */
  webAppUrl: string
  /** The account console, with its privacy page. */
  accountConsole: string
  /** Serves the desktop installers offered to browser users. */
  updateServer: string
  /** Used until the doctor's own workspace is known. */
  defaultWorkspaceId: string
  /** Services that look up the doctor's country, tried in this order. */
  geolocation: { primary: string; fallback: string }
  /** A small public image. The computer is online when it can be fetched. */
  connectivityCheck: string
  /**
   * The ABHA enrolment SDK: abha.js and abha.css below `<cdnBase>/<version>`. It loads only when both integrity
   * digests ("sha384-…") are set. The logo is the URL of a 32 x 32 picture.
   */
  abha: { cdnBase: string; version: string; scriptDigest: string; styleDigest: string; logo: string }
  /** The support chat widget's script. If empty, the chat is disabled. */
  supportChat: { script: string }
  /** The product's web pages, opened in the system browser. */
  pages: { download: string; changelog: string }
  /** The product analytics. Nothing is sent without a token. */
  analytics: { token: string; endpoint: string }
  /** The crash reports. Nothing is sent without it. */
  crashReports: { dsn: string }
  realtimeDatabase: {
    apiKey: string
    authDomain: string
    projectId: string
    storageBucket: string
    messagingSenderId: string
    appId: string
    /** A stand-in of the database and its sign-in, such as "http://localhost:4810"; empty for the real ones. */
    standIn: string
  }
  /** Default header and footer images, for printed notes whose template has none. */
  print: { headerImage: string; footerImage: string }
}

const packagedHosts = (domain: string): ServiceHosts => ({
  api: `https://api.${domain}`,
  voice: `https://voice.${domain}`,
  profiles: `https://profiles.${domain}`,
  realtimeTokens: `https://realtime.${domain}`,
  hub: `https://hub.${domain}`,
  medicalDatabase: `https://api.${domain}/mdb`,
  vault: `https://vault.${domain}`,
  doctorProfiles: `https://doctors.${domain}`,
})

const packaged: Settings = {
  hosts: { PROD: packagedHosts('nalvoscribe.invalid'), DEV: packagedHosts('dev.nalvoscribe.invalid') },
  agentHost: 'https://agents.nalvoscribe.invalid',
  agentId: '',
  agentPictureHosts: '',
  makerDomain: 'nalvoscribe.invalid',
  fhirExtensionBase: 'https://fhir.nalvoscribe.invalid',
  objectStorageSuffix: '.storage.nalvoscribe.invalid',
  loginHost: 'https://accounts.nalvoscribe.invalid',
  webAppUrl: 'https://scribe.nalvoscribe.invalid',
  accountConsole: 'https://console.nalvoscribe.invalid',
  updateServer: 'https://updates.nalvoscribe.invalid',
  defaultWorkspaceId: '',
  geolocation: {
    primary: 'https://geo.nalvoscribe.invalid',
    fallback: 'https://geo-fallback.nalvoscribe.invalid',
  },
  connectivityCheck: 'https://www.wikipedia.org/static/favicon/wikipedia.ico',
  abha: {
    cdnBase: 'https://cdn.nalvoscribe.invalid/abha-sdk',
    version: '',
    scriptDigest: '',
    styleDigest: '',
    logo: '',
  },
  supportChat: { script: '' },
  pages: {
    download: 'https://www.nalvoscribe.invalid/download',
    changelog: 'https://www.nalvoscribe.invalid/changelog',
  },
  analytics: { token: '', endpoint: '' },
  crashReports: { dsn: '' },
  realtimeDatabase: {
    apiKey: '',
    authDomain: 'realtime.nalvoscribe.invalid',
    projectId: 'nalvoscribe',
    storageBucket: '',
    messagingSenderId: '',
    appId: '',
    standIn: '',
  },
  print: {
    headerImage: 'https://content.nalvoscribe.invalid/print/header.png',
    footerImage: 'https://content.nalvoscribe.invalid/print/footer.png',
  },
}

const services = 'http://localhost:4810'
const developmentHosts: ServiceHosts = {
  api: services,
  voice: services,
  profiles: services,
  realtimeTokens: services,
  hub: services,
  medicalDatabase: `${services}/mdb`,
  vault: services,
  doctorProfiles: services,
}

/** Points at the stand-ins of dev/services. */
const development: Settings = {
  hosts: { PROD: developmentHosts, DEV: developmentHosts },
  agentHost: services,
  agentId: 'ZGVtby1hc3Npc3RhbnQ=',
  agentPictureHosts: '',
  makerDomain: 'localhost',
  fhirExtensionBase: 'https://localhost/fhir',
  objectStorageSuffix: 'storage/',
  loginHost: services,
  webAppUrl: 'http://localhost:3876',
  accountConsole: services,
  updateServer: services,
  defaultWorkspaceId: 'sample-workspace',
  geolocation: { primary: `${services}/geolocation`, fallback: `${services}/geolocation/fallback` },
  connectivityCheck: `${services}/voice/ping`,
  abha: {
    cdnBase: `${services}/abha-sdk`,
    version: '1.0.0',
    scriptDigest: 'sha384-90bOvWX8IJXdfxRHS3ZP3qWaqZ/O2X+q/rmDAIyQnF06hQ35FX4BjipIwwTBcJke',
    styleDigest: 'sha384-9x8yedwRvMYXgTg73OrpF994TSWEeQMgKRjwc/lksA+LljK2RcTc8bcGCNF97FSh',
    logo: '',
  },
  supportChat: { script: '' },
  pages: packaged.pages,
  analytics: { token: '', endpoint: '' },
  crashReports: { dsn: '' },
  realtimeDatabase: {
    apiKey: 'demo-key',
    authDomain: 'localhost',
    projectId: 'demo-nalvoscribe',
    storageBucket: '',
    messagingSenderId: '',
    appId: 'demo-app',
    standIn: services,
  },
  print: {
    headerImage: `${services}/content/print-header.png`,
    footerImage: `${services}/content/print-footer.png`,
  },
}

/** Overrides each string setting with its environment variable, if that is set. */
export function withOverrides<T extends object>(defaults: T, environment: object, prefix = 'VITE'): T {
  const entries = Object.entries(defaults).map(([key, value]: [string, unknown]) => {
    const name = `${prefix}_${key.replace(/([a-z])([A-Z])/g, '$1_$2').toUpperCase()}`
    if (typeof value === 'object' && value !== null) return [key, withOverrides(value, environment, name)]
    const override = (environment as Record<string, unknown>)[name]
    return [key, typeof override === 'string' ? override : value]
  })
  return Object.fromEntries(entries) as T
}

/** `vite build` makes a packaged build; `vite build --mode development` one that talks to dev/services. */
export const settings: Settings = withOverrides(
  import.meta.env.MODE === 'production' ? packaged : development,
  import.meta.env,
)
