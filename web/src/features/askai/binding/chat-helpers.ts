import { isRecord } from '@common/is-record.ts'
import { TIRSA_COMPONENTS, type AgentGreeting } from '@/features/agent'
import type { ChatMessage, ChatRole, Fields, InitialMessage } from './store/types'

export function friendlyErrorMessage(error: unknown): string {
  if (!isRecord(error) || typeof error['message'] !== 'string' || !error['message'])
    return 'An unexpected error occurred'
  const serverText = isRecord(error['error']) && error['error']['msg']
  return typeof serverText === 'string' && serverText ? serverText : error['message']
}

/** The local time of day, or an empty string for an invalid time. */
export function formatMessageTime(value: Date | number | string | null | undefined): string {
  if (value === null || value === undefined) return ''
  const date = new Date(typeof value === 'string' ? Number(value) || value : value)
  return Number.isNaN(date.getTime())
    ? ''
    : date.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })
}

/** A message created locally, stamped with the current time. */
export const localMessage = (role: ChatRole, content: string, more?: Partial<ChatMessage>): ChatMessage => ({
  id: String(Date.now()),
  role,
  content,
  timestamp: formatMessageTime(Date.now()),
  isStored: true,
  ...more,
})

export const toolKeyOf = (messageId: string, toolId: string) => `${messageId}::${toolId}`
export const answerKeyOf = (messageId: string, toolId: string) => `${toolKeyOf(messageId, toolId)}::answer`

/** The words of a question that came without a text of its own. */
export const questionText = (input: Fields | undefined) =>
  typeof input?.['text'] === 'string' ? input['text'] : ''

export const isCardComponent = (component?: string) =>
  component === TIRSA_COMPONENTS.DOCTOR_CARD || component === TIRSA_COMPONENTS.CARD

/** Normalises the platform's greeting; null when it is empty. */
export function toInitialMessage(greeting: AgentGreeting | null | undefined): InitialMessage | null {
  const { text, suggestions } = typeof greeting === 'string' ? { text: greeting } : (greeting ?? {})
  const starters = (suggestions ?? [])
    .map((starter) => ({ ...starter, value: starter.value || starter.label || '' }))
    .filter(({ value }) => value)
  return text || starters.length > 0 ? { text: text ?? '', suggestions: starters } : null
}
