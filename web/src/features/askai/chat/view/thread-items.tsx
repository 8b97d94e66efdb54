/*
 * Turns the thread into user bubbles and agent replies. Under a reply come its copy button, the
 * choices the agent offers and its media cards, in that order. The last item is special: it alone
 * receives the progress message, keeps its copy button visible and can still have its choices
 * answered.
 */
import { memo } from 'react'
import type { Vantri } from '../../binding'
import { AskAiThinkingStatus } from '../../panel/chrome/thinking-status'
import { AskAiUserBubble } from '../../panel/chrome/user-bubble'
import type { ThreadItem } from '../controller/thread-items'
import { AskAiReplyView } from '../reply/reply-view'
import { CopyReplyButton } from './copy-reply-button'
import { MediaCardView, type GeneratedFileActions } from './media-card-view'
import { ToolElicitation } from './tool-elicitation'

interface ThreadActions extends GeneratedFileActions {
  sessionId: string
  sendMessage: Vantri['sendMessage']
  onOpenSentFile: (id: string) => void
  onRetry: () => void
}

interface AskAiThreadItemsProps extends ThreadActions {
  thread: readonly ThreadItem[]
  progressMessage: string | null
}

export const AskAiThreadItems = memo(({ thread, progressMessage, ...actions }: AskAiThreadItemsProps) =>
  thread.map((item, index) => {
    // The others get null for the progress message, so a change to it leaves their props as they
    // were and the memo on Item can skip them.
    const isLast = index === thread.length - 1
    // An id can occur twice in a chat
    const key = `${index}:${item.id}`
    return (
      <Item
        key={key}
        item={item}
        isLast={isLast}
        progressMessage={isLast ? progressMessage : null}
        {...actions}
      />
    )
  }),
)

/**
 * Actions arrive as separate props, so each must keep its identity between renders for this memo
 * to help.
 */
const Item = memo(
  (props: ThreadActions & { item: ThreadItem; isLast: boolean; progressMessage: string | null }) => {
    const { item, isLast, progressMessage, sessionId } = props
    if (item.kind === 'user')
      return (
        <AskAiUserBubble
          text={item.text}
          sentAt={item.sentAt}
          files={item.files}
          onOpenFile={props.onOpenSentFile}
        />
      )

    const { reply } = item
    // The progress label stands in for the whole reply, but only during normal thinking. A slow or
    // retrying reply goes to the reply view instead, which is given that state and the retry
    // handler.
    if (progressMessage && reply.status === 'thinking' && !reply.isSlow && !reply.isRetrying)
      return <AskAiThinkingStatus label={progressMessage} />
    // A reply without text has nothing to copy and so gets no copy button, yet its choices and
    // cards still show.
    return (
      <AskAiReplyView reply={reply} animate={reply.status === 'streaming'} onRetry={props.onRetry}>
        {reply.text && (
          <CopyReplyButton
            text={reply.text}
            messageId={item.id}
            sessionId={sessionId}
            isAlwaysVisible={isLast}
          />
        )}
        {item.toolKeys.map((key) => (
          <ToolElicitation
            key={key}
            toolKey={key}
            replyText={reply.text}
            sessionId={sessionId}
            disabled={!isLast}
            sendMessage={props.sendMessage}
          />
        ))}
        {item.mediaCards?.map(({ id, card }) => (
          <MediaCardView
            key={id}
            card={card}
            sessionId={sessionId}
            onDownload={props.onDownload}
            onPreview={props.onPreview}
          />
        ))}
      </AskAiReplyView>
    )
  },
)
