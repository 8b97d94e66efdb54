/** For tests that stand in for the realtime database. */
export { toAppointment } from './appointment'
export type { AppointmentWatcher } from './watch-appointments'
