import { onTestFinished } from 'vitest'
import { services as allServices } from '@services/all.ts'
import type { RealtimeDatabase } from '@services/realtime/index.ts'
import { startTestServices } from './program.ts'

/** Services for `openApp({ services })`, with the database of appointments, where the test acts as the front desk. */
export async function startClinic() {
  const all = allServices()
  const services = await startTestServices(all)
  onTestFinished(() => services.close())
  return { services, database: all.find(({ name }) => name === 'realtime-database') as RealtimeDatabase }
}
