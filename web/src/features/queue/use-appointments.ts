/*
 * Subscribes to one day's appointments once the page is signed in, and renders the latest list or
 * error. Options become a filter, whose JSON text decides when to subscribe again. Each result is
 * stored with the filter it belongs to, so a result for other options is never shown. A permission
 * error leads to one new sign-in before it is reported.
 */
import { useEffect, useRef, useState } from 'react'
import { startOfDay } from '@common/local-day.ts'
import { useAppStore } from '@/core/store'
import type { QueueAppointment, SortOrder } from './appointment'
import type { AppointmentFilter } from './appointment-list'
import { useToday } from './days'
import { retrySignIn, useFirebaseAuth } from './firebase-auth'
import { useWhenOnline } from './use-when-online'
import { watchAppointments } from './watch-appointments'
import { useWorkspaceId } from './workspace-config'

interface AppointmentOptions {
  /** Wins over `doctorOidOverride`, even when empty. */
  doctorOids?: string[] | undefined
  /** One doctor. Defaults to the signed-in doctor. */
  doctorOidOverride?: string | null | undefined
  statuses: string[]
  sortOrders?: SortOrder[] | undefined
  /** Defaults to today. */
  date?: Date | number | undefined
}

const NONE: QueueAppointment[] = []

/** The live, sorted list of one day's appointments. The options are compared by content. */
export function useAppointments(options: AppointmentOptions) {
  const { isAuthenticated, loading: isSigningIn, error: signInError, forceReAuth } = useFirebaseAuth()
  const workspaceId = useWorkspaceId()
  const ownOid = useAppStore((state) => state.loggedInUserDetails?.oid ?? '')
  const today = useToday()
  const filter: AppointmentFilter = {
    workspaceId,
    ownOid,
    doctors: options.doctorOids ?? [options.doctorOidOverride || ownOid].filter(Boolean),
    statuses: options.statuses,
    sortOrders: options.sortOrders ?? [],
    dayStart: startOfDay(new Date(options.date ?? today)).getTime(),
  }
  // Without a workspace, doctors or statuses there is nothing to subscribe to, and the hook does
  // not count as loading.
  const isIdle = !workspaceId || filter.doctors.length === 0 || filter.statuses.length === 0

  const [result, setResult] = useState({ key: '', appointments: NONE, error: null as string | null })
  const [attempt, setAttempt] = useState(0)
  // At most once until a list arrives: a permission error that outlasts a new sign-in must not loop.
  const mayReAuth = useRef(true)

  // Callers may pass new arrays at each render, so the effect depends on text instead of objects.
  // `attempt` is part of it to force a new subscription for an unchanged filter.
  const subscription = JSON.stringify({ filter, attempt })
  useEffect(() => {
    if (isIdle || !isAuthenticated) return
    const { filter } = JSON.parse(subscription) as { filter: AppointmentFilter }
    // Leaves out `attempt`, so the previous result stays visible while the same filter is
    // subscribed to again.
    const key = JSON.stringify(filter)
    const reAuthenticate = async () => {
      // Set before the wait, and given back only by a list or by `refetch`.
      mayReAuth.current = false
      await forceReAuth()
      setAttempt((count) => count + 1)
    }
    // The last array passed on by this subscription. A repeated one causes no render, but an error
    // clears it, so that the next list replaces the error even if it is the same array.
    let published: QueueAppointment[] | undefined
    return watchAppointments(filter, {
      onList(appointments) {
        mayReAuth.current = true
        if (appointments !== published) setResult({ key, appointments, error: null })
        published = appointments
      },
      onError(error, isPermissionError) {
        published = undefined
        if (isPermissionError && mayReAuth.current) void reAuthenticate()
        else setResult({ key, appointments: NONE, error })
      },
    })
  }, [subscription, isIdle, isAuthenticated, forceReAuth])

  const refetch = async () => {
    mayReAuth.current = true
    // Sign-in comes first, because a new subscription needs a signed-in user.
    await retrySignIn()
    setAttempt((count) => count + 1)
  }
  useWhenOnline(() => void (result.error && refetch()))

  // After a change of options or a sign-out the stored result no longer applies, and the hook
  // returns an empty list until a matching one arrives.
  const current = isAuthenticated && result.key === JSON.stringify(filter) ? result : null
  const signInFailure =
    !isAuthenticated && !isSigningIn && `Firebase auth failed: ${signInError ?? 'signed out'}`
  return {
    appointments: current?.appointments ?? NONE,
    loading: !isIdle && !current && !signInFailure,
    error: signInFailure || (current?.error ?? null),
    /** The list comes from the database, so an empty one really is empty. */
    isLoaded: current?.error === null,
    refetch,
  }
}
