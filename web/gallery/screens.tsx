/*
 * Maps the value of `?screen=` to a ready element, which the gallery's entry looks up and renders;
 * a name that is not a key falls back to the component overview. The elements are created at load,
 * but only the chosen one is mounted.
 */
import type { ReactNode } from 'react'
import { ErrorFallback, FullScreenLoader, OfflineScreen } from '@/core/startup'
import { ConfigFailedScreen, SignedOutScreen } from '@/core/startup/gate-screens'
import { AskAiScreen } from './ask-ai'
import { NoteScreen } from './note'
import { StatusScreen } from './status'
import { RecordsKitScreen } from './records/kit'
import { RecordPanelScreen } from './records/panels'

/**
 * A retry that stays pending, which holds the offline screen in its waiting state.
 */
const never = () => new Promise(() => {})
/**
 * Makes a new rejection per call, so each retry fails anew.
 */
const fails = () => Promise.reject(new Error('No connection'))

/** The full-page states of the start-up. */
export const screens: Record<string, ReactNode> = {
  note: <NoteScreen />,
  status: <StatusScreen />,
  'ask-ai': <AskAiScreen />,
  'records-kit': <RecordsKitScreen />,
  record: <RecordPanelScreen />,
  loading: <FullScreenLoader />,
  offline: <OfflineScreen onRetry={fails} />,
  reconnecting: <OfflineScreen onRetry={never} />,
  expired: <SignedOutScreen message="Your session has expired. Please log in again." />,
  'config-failed': <ConfigFailedScreen onRetry={fails} />,
  crashed: <ErrorFallback onReload={() => {}} />,
}
