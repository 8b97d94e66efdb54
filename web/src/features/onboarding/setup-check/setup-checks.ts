/**
 * Defines the rows of the background checks and maps the test types reported by the compatibility
 * test onto them. The status names double as the keys of each row's texts, so a new status needs a
 * text in every row. The order of the rows is the order on screen, and it also sets when each
 * result may appear.
 */
export type CheckStatus = 'pending' | 'running' | 'passed' | 'failed'

/**
 * `as const` keeps the ids literal, and `CheckId` is derived from them. Each `testType` must be
 * the canonical name that the aliases below lead to.
 */
export const SETUP_CHECKS = [
  {
    id: 'internet',
    testType: 'internet_connectivity',
    title: 'Internet connection',
    pending: 'Stability check',
    running: 'Checking speed and stability…',
    passed: 'Connected and stable',
    failed: 'Unstable or no connection detected',
  },
  {
    id: 'device-browser',
    testType: 'system_information',
    title: 'Device and browser',
    pending: 'Compatibility check',
    running: 'Checking browser version and OS…',
    passed: 'Compatible — browser supported',
    failed: 'Your browser may not be fully supported',
  },
  {
    id: 'background',
    testType: 'shared_worker',
    title: 'Background performance',
    pending: 'Memory and CPU check',
    running: 'Checking available memory and processing…',
    passed: 'Sufficient memory and CPU available',
    failed: 'Low memory – NalvoScribe may not work as expected',
  },
  {
    id: 'network',
    testType: 'network_api_access',
    title: 'Network access',
    pending: 'Server connectivity check',
    running: 'Checking connection to NalvoScribe servers…',
    passed: 'All servers reachable',
    failed: 'Could not reach NalvoScribe servers',
  },
] as const

export type CheckId = (typeof SETUP_CHECKS)[number]['id']
export type SetupCheck = (typeof SETUP_CHECKS)[number] & { status: CheckStatus }

/**
 * Keys must be written in normalised form, lower case with underscores, or the lookup misses them.
 * Canonical names need no entry.
 */
const CHECK_TYPE_ALIASES = new Map([
  ['system_info', 'system_information'],
  ['systeminfo', 'system_information'],
  ['network_api', 'network_api_access'],
  ['networkapi', 'network_api_access'],
  ['api_access', 'network_api_access'],
  ['internet', 'internet_connectivity'],
  ['connectivity', 'internet_connectivity'],
  ['sharedworker', 'shared_worker'],
  ['shared_worker_support', 'shared_worker'],
])

/** The row for a result of the compatibility test. The microphone has none: it has its own section. */
export function checkIdForTestType(type: string): CheckId | undefined {
  // "System-Info" becomes `system_info`, then `system_information` through the alias, and ends at
  // the `device-browser` row. A type that matches no row gives undefined.
  const normalised = type.toLowerCase().replace(/[\s-]/g, '_')
  const wanted = CHECK_TYPE_ALIASES.get(normalised) ?? normalised
  return SETUP_CHECKS.find(({ testType }) => testType === wanted)?.id
}
