import type { Platform } from '../environment.ts'

/** The value of the "flavour" header, which identifies this client to the services. */
export const clientFlavour = (platform: Platform) =>
  `nalvoscribe-desktop-${platform === 'darwin' ? 'mac' : 'windows'}`
