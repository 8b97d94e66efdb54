import { serialByKey } from '@common/serial-queue.ts'
import { withAuthRetry } from '@/core/request'
import {
  changeSession,
  sessionOf,
  useAppStore,
  type NamedOption,
  type SessionConfig,
  type UserLevelPreferences,
} from '@/core/store'
import { toast } from '@/core/ui'
import { defaultsSaves, isUserConfigMirrored } from '@/core/user-config'
import { withRetry } from '../../sdk/protocol/with-retry'
import { whenCreated } from './create-session'
import { keepWhileSaving } from './later-changes'
import { isRecordingEndable, wasNeverRecorded } from '../recording-phase'
import { isExpired } from '../starting/session-to-record'
import { scribeService } from '../scribe-service'

const idsOf = (options: readonly NamedOption[]) => options.map(({ id }) => id)
const haveSameIds = (a: NamedOption[], b: NamedOption[]) => idsOf(a).sort().join() === idsOf(b).sort().join()

export const hasSameSettings = (a: SessionConfig, b: SessionConfig) =>
  haveSameIds(a.input_languages, b.input_languages) &&
  haveSameIds(a.output_format_template, b.output_format_template) &&
  a.consultation_mode === b.consultation_mode &&
  a.model_type === b.model_type

/** A slow request that arrives after the next one would bring the earlier settings back. */
const inOrder = serialByKey()
/** Settings that did not reach the service, with those that it has kept. */
const unsent = new WeakMap<SessionConfig, SessionConfig | null>()

/**
 * Shows the settings at once and sends them when the session exists. A failure restores those that the service has and
 * returns false.
 */
export async function changeSessionSettings(sessionId: string, config: SessionConfig): Promise<boolean> {
  const previous = sessionOf(sessionId)?.session_config ?? null
  changeSession(sessionId, { session_config: config })
  const createdId = await whenCreated(sessionId)
  const session = sessionOf(createdId ?? '')
  // An expired session may take no changes. Its recording will go into a new one, with these settings.
  if (!createdId || !session || isExpired(session)) return true
  const patch = {
    templates: idsOf(config.output_format_template),
    language_hint: idsOf(config.input_languages),
    model: config.model_type,
    session_mode: config.consultation_mode,
  }
  const isReplaced = () => sessionOf(createdId)?.session_config !== config
  const send = async () => {
    const response = await withAuthRetry(
      () => scribeService.patchSessionStatus(patch, createdId),
      'patch session preferences',
    )
    if (!response.success) throw Object.assign(new Error(), response.error)
  }
  try {
    // The doctor may already be recording, and can't choose them again.
    await keepWhileSaving(createdId, 'session_config', () =>
      inOrder(createdId, () =>
        withRetry(send, { maxRetries: 5, delayMs: 5000, onRetry: () => !isReplaced() }),
      ),
    )
    return true
  } catch {
    const kept = (previous && unsent.get(previous)) ?? previous
    unsent.set(config, kept)
    if (isReplaced()) return true
    changeSession(createdId, { session_config: kept })
    return false
  }
}

/** From now on, sessions that wait to be recorded take over changes of the defaults. */
export function keepWaitingSessionsUpToDate(): () => void {
  return useAppStore.subscribe((state, { userLevelPreferences: before }) => {
    const { userLevelPreferences: defaults, sessionV2ContentById } = state
    // Fallbacks after a failed read are not the doctor's choice.
    if (defaults === before || !isUserConfigMirrored()) return
    for (const [sessionId, session] of Object.entries(sessionV2ContentById)) {
      if (!wasNeverRecorded(session)) continue
      void takeOverSettings(sessionId, before, defaults)
      void takeOverConsent(sessionId, defaults.model_training_consent.value)
    }
  })
}

/** Call when a recording begins: new defaults that are still being saved hold for it too. */
export async function takeOverUnsavedDefaults(sessionId: string): Promise<void> {
  if (!defaultsSaves.size) return
  const before = useAppStore.getState().userLevelPreferences
  await defaultsSaves.idle()
  if (isRecordingEndable(sessionOf(sessionId)))
    await takeOverSettings(sessionId, before, useAppStore.getState().userLevelPreferences)
}

/** What was set for this session alone stays. */
async function takeOverSettings(sessionId: string, before: UserLevelPreferences, defaults: SessionConfig) {
  const own = sessionOf(sessionId)?.session_config
  if (!own) return
  const options = (key: 'input_languages' | 'output_format_template') =>
    haveSameIds(own[key], before[key]) ? defaults[key] : own[key]
  const text = (key: 'consultation_mode' | 'model_type') =>
    own[key] === before[key] ? defaults[key] : own[key]
  const config = {
    input_languages: options('input_languages'),
    output_format_template: options('output_format_template'),
    consultation_mode: text('consultation_mode'),
    model_type: text('model_type'),
  }
  if (hasSameSettings(config, own) || (await changeSessionSettings(sessionId, config))) return
  // One message for all sessions
  toast.error(
    'Some open sessions keep your earlier defaults. Check their settings before you record, and choose Edit to change them.',
    { id: 'new-defaults' },
  )
}

async function takeOverConsent(sessionId: string, model_training_consent: boolean): Promise<void> {
  const createdId = await whenCreated(sessionId)
  const known = createdId && sessionOf(createdId)?.additional_data
  if (!known || known['model_training_consent'] !== !model_training_consent) return
  const additional_data = { ...known, model_training_consent }
  // The end of the recording sends it again.
  changeSession(createdId, { additional_data })
  await withAuthRetry(
    () => scribeService.patchSessionStatus({ additional_data }, createdId),
    'patch model training consent',
  ).catch(() => null)
}
