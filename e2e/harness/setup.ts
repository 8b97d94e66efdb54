import { afterEach } from 'vitest'
import { runningServices } from './running-services.ts'

// A test that fails halfway must not leave its injected faults to the next one
afterEach(() => {
  for (const services of runningServices) services.clearFaults()
})
