/*
 * Shows how long a session's recording is, and offers it for download while the audio is stored
 * locally. The duration comes from the live session, from the audio itself or from the session's
 * stored data, in that order of preference. A hook looks up the local copy and measures it when
 * there is no live duration; the component then picks a button, plain text or nothing.
 */
import { Clock, Download } from 'lucide-react'
import { useEffect, useState } from 'react'
import { getBlobStore } from '@/core/platform'
import { useSession } from '@/core/store'
import { Button, Spinner, TooltipContent, TooltipRoot, TooltipTrigger } from '@/core/ui'
import { formatDuration } from '../format-duration'
import { hasLocalAudio, useLocalAudio } from './use-local-audio'

/** The session's recorded duration, as a download button while a local copy of the audio exists. */
export function RecordingDurationButton({ sessionID }: { sessionID: string }) {
  const liveDuration = useSession(sessionID, (session) => session?.session_duration ?? 0)
  // NaN when the session or the field is absent, which the `||` chain below passes over just as it
  // does 0.
  const storedDuration = useSession(sessionID, (session) =>
    Number(session?.additional_data['audio_duration']),
  )
  const { hasAudio, measured } = useStoredRecording(sessionID, liveDuration)
  // `false` turns off this hook's own lookup, since `useStoredRecording` already does one; only
  // the download is used here.
  const { isDownloading, downloadAudio } = useLocalAudio(sessionID, false)
  const duration = liveDuration || measured || storedDuration || 0
  const text = duration > 0 && formatDuration(duration)

  if (hasAudio)
    return (
      <TooltipRoot>
        <TooltipTrigger>
          <Button
            variant="quiet"
            size="sm"
            className="text-sm tabular-nums"
            aria-label={text ? `Download recording, ${text}` : 'Download recording'}
            disabled={isDownloading}
            onClick={() => void downloadAudio()}
          >
            {text}
            {isDownloading ? <Spinner /> : <Download />}
          </Button>
        </TooltipTrigger>
        <TooltipContent sideOffset={6}>Download recording</TooltipContent>
      </TooltipRoot>
    )
  if (!text) return null
  return (
    <span className="inline-flex items-center gap-1.5 text-ink-soft tabular-nums">
      <Clock aria-hidden className="size-4" />
      {text}
    </span>
  )
}

/** The duration is read from the audio itself when the recording was not made in this page. */
function useStoredRecording(sessionId: string, liveDuration: number) {
  const [stored, setStored] = useState({ sessionId: '', hasAudio: false, measured: 0 })
  const isLive = liveDuration > 0

  useEffect(() => {
    if (!sessionId) return undefined
    let wanted = true
    const look = async () => {
      const hasAudio = await hasLocalAudio(sessionId)
      // Published before the measuring, so that the button need not wait for the audio's metadata
      // to load.
      if (wanted) setStored({ sessionId, hasAudio, measured: 0 })
      // A live duration takes precedence over a measured one, so reading the audio would be wasted
      // work.
      if (!hasAudio || isLive) return
      const audio = await getBlobStore().get(sessionId, '')
      const measured = audio ? await lengthOf(audio) : 0
      if (wanted) setStored({ sessionId, hasAudio, measured })
    }
    look().catch((error: unknown) => console.error('Failed to check audio availability', error))
    return () => {
      wanted = false
    }
  }, [sessionId, isLive])

  // After a change of session the state still describes the previous one until the new lookup
  // ends, so it is withheld.
  return stored.sessionId === sessionId ? stored : { hasAudio: false, measured: 0 }
}

/** In whole seconds; 0 when unknown. */
function lengthOf(audio: Blob): Promise<number> {
  const url = URL.createObjectURL(audio)
  const player = new Audio()
  return new Promise<number>((resolve) => {
    // An error leaves the duration NaN, and audio without a known length can report Infinity; both
    // become 0. A length of 12.6 gives 13.
    const settle = () => resolve(Number.isFinite(player.duration) ? Math.round(player.duration) : 0)
    player.addEventListener('loadedmetadata', settle, { once: true })
    player.addEventListener('error', settle, { once: true })
    player.preload = 'metadata'
    player.src = url
  }).finally(() => URL.revokeObjectURL(url))
}
