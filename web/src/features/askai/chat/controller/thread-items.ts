/*
 * Builds the list of items that the chat view renders from the binding's messages. The mapper
 * turns a message into a user or reply item and remembers it; buildThreadItems filters and maps
 * the messages, attaches media cards, then lays the progress over the last reply or over a
 * placeholder. Cards go on before the progress, so a reply that is still streaming keeps them.
 * Remembered items are shared between builds, so later steps replace them with spread copies and
 * never write to them.
 */
import type { ChatMessage, InitialMessage } from '../../binding'
import type { MediaCardEntry } from '../../media-card-store'
import type { AttachmentChip } from '../../panel/chrome/file-chips'
import type { AskAiReply } from '../reply/types'
import { toChip } from './attachment-rules'

interface UserItem {
  kind: 'user'
  id: string
  text: string
  sentAt: string
  files: AttachmentChip[]
}

interface ReplyItem {
  kind: 'reply'
  id: string
  reply: AskAiReply
  toolKeys: readonly string[]
  mediaCards?: MediaCardEntry[]
}

export type ThreadItem = UserItem | ReplyItem

/** The state of the latest reply; null when it is done. */
export type ReplyProgress =
  | ({ status: 'interrupted' } & Pick<AskAiReply, 'failureKind' | 'failedTries'>)
  | ({ status: 'busy' } & Pick<AskAiReply, 'isSlow' | 'isRetrying'>)
  | null

interface Starter {
  label: string
  value: string
}

const NONE: readonly never[] = []

/**
 * A suggestion without a label shows its value, and a null greeting gives an empty list.
 */
export const startersOf = (greeting: InitialMessage | null): Starter[] =>
  (greeting?.suggestions ?? []).map(({ label, value }) => ({ label: label || value, value }))

/**
 * The index is the file's place in its own message: the first file of message "7" is "7-file-0".
 * Opening a sent file rebuilds this id, so both sides must number the same unfiltered list.
 */
export const sentFileId = (message: ChatMessage, index: number) => `${message.id}-file-${index}`

const replyItem = (id: string, text: string, toolKeys: readonly string[] = NONE): ReplyItem => ({
  kind: 'reply',
  id,
  toolKeys,
  reply: {
    text,
    status: 'done',
    references: NONE,
    isSlow: false,
    isRetrying: false,
    failureKind: null,
    failedTries: 0,
  },
})

/** An unchanged message maps to the same item object, so a streamed chunk re-renders only its own reply. */
export function createItemMapper(starters: Starter[]): (message: ChatMessage) => ThreadItem {
  // Keys are compared by identity, so a changed message must arrive as a new object to be mapped
  // again. Entries do not keep their messages alive.
  const known = new WeakMap<ChatMessage, ThreadItem>()
  const toItem = (message: ChatMessage): ThreadItem => {
    const { id, content, timestamp = '', files = [] } = message
    if (message.role !== 'user') return replyItem(id, content, message.tool_keys)
    // A picked starter is sent as its value, so its label is put back for display.
    const text = starters.find(({ value }) => value === content)?.label ?? content
    return {
      kind: 'user',
      id,
      text,
      sentAt: timestamp,
      files: files.map((file, i) => toChip(sentFileId(message, i), file)),
    }
  }
  return (message) => known.get(message) ?? known.set(message, toItem(message)).get(message)!
}

function placeCards(items: ThreadItem[], cards: readonly MediaCardEntry[]): void {
  for (const card of cards) {
    // A card with no anchor goes to the last item. An unknown anchor gives -1, which finds no
    // item, and the card is left out of this build, as it is when the last item is the user's.
    const index = card.anchorId
      ? items.findLastIndex(({ kind, id }) => kind === 'reply' && id === card.anchorId)
      : items.length - 1
    const item = items[index]
    if (item?.kind === 'reply') items[index] = { ...item, mediaCards: [...(item.mediaCards ?? []), card] }
  }
}

export function buildThreadItems(
  messages: readonly ChatMessage[],
  toItem: (message: ChatMessage) => ThreadItem,
  cards: readonly MediaCardEntry[],
  progress: ReplyProgress,
  /** The answer to the last reply's question is being sent, so a new reply is next. */
  isAnswering: boolean,
): ThreadItem[] {
  // A voice message has no bubble of its own: its transcript follows
  const items = messages
    .filter(({ role, content, files }) => role !== 'user' || content || files?.length)
    .map(toItem)
  placeCards(items, cards)
  if (!progress) return items

  // The reply before a voice message is complete
  const isUnderWay = messages.at(-1)?.role === 'assistant' && !(isAnswering && progress.status === 'busy')
  // The popped item is sure to be a reply, because the filter drops user messages only. In the
  // other cases the placeholder carries the progress, so a finished answer keeps its own status.
  const last = isUnderWay ? (items.pop() as ReplyItem) : replyItem('ask-ai-pending-reply', '')
  // A busy reply with the text "5 mg" is streaming, and one with no text yet is thinking.
  const status = progress.status !== 'busy' ? progress.status : last.reply.text ? 'streaming' : 'thinking'
  return [...items, { ...last, reply: { ...last.reply, ...progress, status } }]
}
