/**
 * The part of the chat that survives a reload. Never tokens, one-time passwords, or the contents of files.
 */
import { isRecord } from '@common/is-record.ts'
import { TIRSA_COMPONENTS } from '@/features/agent'
import { answerKeyOf } from '../chat-helpers'
import type { AssistantData, ChatMessage, ElicitationEntry } from './types'

const VERSION = 1

const mapValues = <T>(record: Record<string, T>, change: (value: T) => T) =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]))

/**
 * Either sign is enough: the component itself, or an `otpFields` list, where even an empty array
 * counts because arrays are truthy.
 */
const holdsOtp = (entry: ElicitationEntry) =>
  entry.component === TIRSA_COMPONENTS.OTP || Boolean(entry.otpFields)

/**
 * Drops the fields named in `otpFields` along with the recorded answer, and keeps the rest of the
 * form. Other entries are returned as they are.
 */
function withoutOtp(entry: ElicitationEntry): ElicitationEntry {
  if (!holdsOtp(entry)) return entry
  const fields = Object.entries(entry.server_input ?? {}).filter(([name]) => !entry.otpFields?.includes(name))
  return { ...entry, server_input: Object.fromEntries(fields), response_value: undefined, answer: undefined }
}

/**
 * The three properties are read one by one because a `File` has them as getters on its prototype,
 * which `JSON.stringify` would leave out.
 */
const withFileNamesOnly = (message: ChatMessage): ChatMessage => ({
  ...message,
  files: message.files?.map(({ name, type, size }) => ({ name, type, size })),
})

export function toPersisted(data: AssistantData) {
  const { userId, sessionId, level, context, initialMessage, sessionInitialMessages, connectionStatus } = data
  const otpEntries = Object.values(data.elicitationState).filter(holdsOtp)
  // A chat message whose id is the answer key of such an entry is dropped whole, as its text would
  // otherwise repeat the answer.
  const otpAnswers = new Set(otpEntries.map((entry) => answerKeyOf(entry.messageId, entry.tool_id)))
  const chats = mapValues(data.chats, (chat) =>
    chat.filter(({ id }) => !otpAnswers.has(id)).map(withFileNamesOnly),
  )
  const elicitationState = mapValues(data.elicitationState, withoutOtp)
  const state = {
    userId,
    sessionId,
    level,
    context,
    initialMessage,
    sessionInitialMessages,
    connectionStatus,
  }
  return { version: VERSION, state: { ...state, chats, elicitationState } }
}

export function fromPersisted(stored: unknown): Partial<AssistantData> {
  // A record of another version or shape yields an empty object, so nothing of it is restored.
  if (!isRecord(stored) || stored['version'] !== VERSION || !isRecord(stored['state'])) return {}
  // The saved status described a connection that ended with the page, so it is overwritten.
  return { ...stored['state'], connectionStatus: 'connecting' }
}
