import { useAppStore } from '@/core/store'
import { useBusinessConfig, type Clinic, type Doctor } from '@/features/queue'

/** Selects every clinic, or every doctor. */
export const ALL = 'all'

/** The clinic and doctor that the sidebar has selected, with the configuration behind them. */
export function useQueueSelection() {
  const config = useBusinessConfig()
  const selection = useAppStore((state) => state.queueSelection)
  const doctorsOf = (clinicId: string | null): Doctor[] =>
    clinicId === ALL ? config.doctors : clinicId ? config.getDoctorsForClinic(clinicId) : []
  return { config, selection, doctorsOf }
}

/** The signed-in doctor, if they are among the given ones: a colleague's patients would look like their own. */
export function defaultDoctorId(doctors: Doctor[]): string | null {
  const ownOid = useAppStore.getState().loggedInUserDetails?.oid
  return (doctors.find(({ id }) => id === ownOid) ?? doctors[0])?.id ?? null
}

/** Whose appointments to read, as options of `useAppointments`. */
export const doctorOptions = (doctorId: string | null, doctors: Doctor[]) =>
  doctorId === ALL ? { doctorOids: doctors.map(({ id }) => id) } : { doctorOidOverride: doctorId }

/** The doctor and clinic that a session is filed under. The clinic is left open when it would be a guess. */
export function doctorAndClinicOf(appointmentDoctor: string, clinics: Clinic[]) {
  const selection = useAppStore.getState().queueSelection
  const one = (id: string | null) => (id === ALL ? null : id)
  const doctorId = one(selection.doctorId) || appointmentDoctor || null
  const own = clinics.filter(({ doctorIds }) => doctorId && doctorIds.includes(doctorId))
  return { doctorId, clinicId: one(selection.clinicId) || (own.length === 1 ? own[0]!.id : null) }
}
