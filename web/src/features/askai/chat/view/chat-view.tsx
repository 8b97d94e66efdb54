/*
 * Puts one chat on screen: the thread or its empty state, the composer dock, and the file preview
 * dialog. The chat hook supplies the state and handlers, while the bridge supplies the session,
 * the doctor, the active note and the generated files. Files from either side open in the same
 * dialog, because the chat hook and the media cards are both given the one open function.
 */
import { useCallback, useState } from 'react'
import type { InitialMessage } from '../../binding'
import type { AskAiBridge } from '../../bridge/use-ask-ai-bridge'
import { AskAiEmptyState } from '../../panel/chrome/empty-state'
import { AskAiThread } from '../../panel/chrome/thread'
import { useAskAiChat } from '../controller/use-ask-ai-chat'
import { AskAiComposerDock } from './composer-dock'
import { FilePreviewDialog } from './file-preview-dialog'
import { AskAiThreadItems } from './thread-items'
import { useFilePreview } from './use-file-preview'
import { useStickToBottom } from './use-stick-to-bottom'

interface AskAiChatViewProps {
  bridge: AskAiBridge
  prefetchedInitialMessage: InitialMessage | null
  canDictate: boolean
  canAttach: boolean
  onNewChat: () => void
}

function greetingNow(): string {
  // Uses the local clock: hours 0 to 11 are morning, 12 to 16 afternoon, and 17 to 23 evening.
  const hour = new Date().getHours()
  return hour < 12 ? 'Good morning' : hour < 17 ? 'Good afternoon' : 'Good evening'
}

export function AskAiChatView({
  bridge,
  prefetchedInitialMessage,
  canDictate,
  canAttach,
  onNewChat,
}: AskAiChatViewProps) {
  const { sessionId, getFile } = bridge
  // Passed as a function, so it runs for the first render only and the greeting does not change
  // while the chat stays open.
  const [greeting] = useState(greetingNow)
  const { file: previewedFile, open: openPreview, close: closePreview } = useFilePreview(sessionId)
  const chat = useAskAiChat(sessionId, onNewChat, prefetchedInitialMessage, openPreview)
  const scrolling = useStickToBottom(chat.sentCount)

  // The result tells the media card whether the link still has a file; on false the card reports
  // it as missing. The callback keeps its identity between renders, since a new one would defeat
  // the memo on the thread items.
  const previewGeneratedFile = useCallback(
    (link: string) => {
      const file = getFile(link)
      if (file) openPreview(file, 'generated')
      return Boolean(file)
    },
    [getFile, openPreview],
  )

  // Becomes false as soon as the thread has an item.
  const empty = chat.thread.length === 0 && (
    <AskAiEmptyState
      greeting={greeting}
      introText={chat.introText}
      {...bridge.doctor}
      starters={chat.starters}
      onPick={chat.handlePickStarter}
    />
  )
  const dock = (
    <AskAiComposerDock
      sessionId={sessionId}
      activeNote={bridge.activeNote}
      authElicitation={chat.authElicitation}
      value={chat.draft}
      onChange={chat.setDraft}
      isBusy={chat.isBusy}
      isDisabled={chat.isClosed}
      canDictate={canDictate}
      dictation={chat.dictation}
      attach={canAttach ? chat.attach : undefined}
      onSend={chat.handleSend}
      onStop={chat.handleStop}
    />
  )
  return (
    <div className="flex min-h-0 flex-1 flex-col" data-connected={chat.isConnected}>
      <AskAiThread empty={empty} dock={dock} {...scrolling}>
        <AskAiThreadItems
          thread={chat.thread}
          progressMessage={chat.progressMessage}
          sessionId={sessionId}
          sendMessage={chat.sendMessage}
          onDownload={bridge.downloadFile}
          onPreview={previewGeneratedFile}
          onOpenSentFile={chat.handleOpenSentFile}
          onRetry={chat.handleRetry}
        />
      </AskAiThread>
      <FilePreviewDialog file={previewedFile} sessionId={sessionId} onClose={closePreview} />
    </div>
  )
}
