/*
 * Assembles the full set of development services for one server. Each call builds the list anew,
 * with its own session store, so two servers in one process do not share recordings through it.
 * Factories that return several services are spread, which keeps the result one flat list.
 */
import { abhaSdk } from './abha/index.ts'
import { account } from './account/index.ts'
import { clinicConfiguration } from './clinic/index.ts'
import { AgentPlatform } from './agent/index.ts'
import { devices } from './devices/index.ts'
import { partnerSystems } from './integrations/index.ts'
import { patientDirectory } from './patients/index.ts'
import { medicalDatabase } from './medical-database/index.ts'
import { realtimeDatabase } from './realtime/index.ts'
import { recordingSessions } from './recording/index.ts'
import { medicalRecords } from './records/index.ts'
import { sampleAppointments } from './sample/appointments.ts'
import type { Service } from './service.ts'
import { SessionStore } from './recording/session-store.ts'
import { signIn } from './sign-in/index.ts'
import { updates } from './updates/index.ts'
import { voiceApi } from './voice-api/index.ts'

/** Fresh instances of all services, for one server. Each service has its own folder next to this file. */
export function services(): Service[] {
  // The recording services and the voice API must get this same store, or a session known to one
  // would be missing in the other.
  const sessions = new SessionStore()
  return [
    signIn(),
    account(),
    ...recordingSessions(sessions),
    medicalDatabase(),
    voiceApi(sessions),
    patientDirectory(),
    ...medicalRecords(),
    abhaSdk(),
    clinicConfiguration(),
    realtimeDatabase({ seed: sampleAppointments }),
    new AgentPlatform(),
    ...partnerSystems(),
    devices(),
    updates(),
  ]
}
