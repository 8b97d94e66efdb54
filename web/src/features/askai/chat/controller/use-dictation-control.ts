/*
 * Runs dictation for one chat: it maps the binding's recording state to the composer's three
 * statuses, starts recording on request, and stops it when the user sends or the panel closes.
 * Both callbacks read the status through a ref, so they act on the current recording without being
 * rebuilt for each change. A subscription to the panel store and the effect's cleanup cover the
 * ways a recording can end without a press on send.
 */
import { useCallback, useEffect, useMemo } from 'react'
import { errorText } from '@common/error-text.ts'
import { logAskAiEvent } from '@/core/telemetry'
import { toast, useLatest } from '@/core/ui'
import { chosenMicrophone } from '@/features/recording/engine'
import { RecordingStatus, type Vantri } from '../../binding'
import { askAiPanelStore } from '../../panel-store'
import type { Dictation } from '../../panel/chrome/composer'
import { blockReasonOf, explainBlock, type ChatFlags } from './block-reason'

function dictationStatus(recording: RecordingStatus, isBusy: boolean): Dictation['status'] {
  if (recording === RecordingStatus.LISTENING) return 'listening'
  // The TRANSCRIBING state counts only while the chat is busy; when it is idle, the status is off
  // and the composer is free again.
  const isTranscribing =
    recording === RecordingStatus.PROCESSING || (recording === RecordingStatus.TRANSCRIBING && isBusy)
  return isTranscribing ? 'transcribing' : 'off'
}

export function useDictationControl(sessionId: string, binding: Vantri, flags: ChatFlags) {
  const { startRecording, stopRecording, cancelRecording } = binding
  const status = dictationStatus(binding.recordingStatus, flags.isBusy)
  const latest = useLatest({ status, flags, binding })

  const onStart = useCallback(() => {
    logAskAiEvent('dictation_start_requested', sessionId)
    const reason = blockReasonOf(latest.current.flags, latest.current.status)
    if (reason) {
      logAskAiEvent('dictation_start_blocked', sessionId, { reason })
      return explainBlock(reason, latest.current.binding)
    }
    // Starting is asynchronous, so the panel can close in between; the recording is then cancelled
    // instead of sent. The second callback handles a failed start only, not an error thrown by the
    // first.
    startRecording(chosenMicrophone()?.deviceId).then(
      // A closed panel gives no sign that it is listening to the consultation
      () => askAiPanelStore.getState().isOpen || cancelRecording(),
      (error: unknown) => {
        logAskAiEvent('dictation_start_failed', sessionId, { message: errorText(error) })
        toast.info('The microphone could not start. Check its permission and try again.')
      },
    )
  }, [sessionId, latest, startRecording, cancelRecording])

  /** Sends what was dictated, if anything is. */
  const finish = useCallback(
    (source: 'send' | 'panel_closed' | 'chat_dropped') => {
      // Panel changes and the cleanup call this whether or not anything is being recorded, so it
      // must do nothing when idle.
      if (latest.current.status !== 'listening') return
      logAskAiEvent('dictation_send_requested', sessionId, { source })
      // The binding is gone by now, and has sent the dictation itself
      if (source === 'chat_dropped') return
      try {
        stopRecording()
      } catch {
        // The agent client has reported it
      }
    },
    [sessionId, latest, stopRecording],
  )

  // The cleanup runs on unmount and also when the callback changes identity, for instance with a
  // new session.
  useEffect(() => {
    const unsubscribe = askAiPanelStore.subscribe(({ isOpen }) => isOpen || finish('panel_closed'))
    return () => {
      unsubscribe()
      finish('chat_dropped')
    }
  }, [finish])

  const dictation: Dictation = useMemo(() => ({ status, onStart }), [status, onStart])
  return { dictation, finishDictation: finish }
}
