import type { Platform } from '../environment.ts'

/** How the host names itself to the services, in the header "flavour". */
export const clientFlavour = (platform: Platform) =>
  `nalvoscribe-desktop-${platform === 'darwin' ? 'mac' : 'windows'}`
