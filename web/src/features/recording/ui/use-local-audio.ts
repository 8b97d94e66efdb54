import { useCallback, useEffect, useState } from 'react'
import { getBlobStore, saveBlob } from '@/core/platform'

/** Whether a local copy of the session's recording exists, and a way to download it. */
export function useLocalAudio(sessionId: string, enabled = true) {
  /** The id that was found to have audio, so that a stale result does not apply to another session. */
  const [found, setFound] = useState('')
  const [isDownloading, setIsDownloading] = useState(false)

  useEffect(() => {
    if (!enabled || !sessionId) return undefined
    let wanted = true
    hasLocalAudio(sessionId).then(
      (has) => {
        if (wanted) setFound(has ? sessionId : '')
      },
      () => {},
    )
    return () => {
      wanted = false
    }
  }, [sessionId, enabled])

  const downloadAudio = useCallback(async () => {
    if (!sessionId) return
    setIsDownloading(true)
    try {
      const audio = await getBlobStore().get(sessionId, '')
      if (audio) saveBlob(audio, `session-${sessionId}.mp3`)
      else console.warn('No audio chunks found')
    } catch (error) {
      console.error('failed to get audio', error)
    } finally {
      setIsDownloading(false)
    }
  }, [sessionId])

  return { hasAudio: enabled && found !== '' && found === sessionId, isDownloading, downloadAudio }
}

export async function hasLocalAudio(sessionId: string): Promise<boolean> {
  try {
    return await getBlobStore().has(sessionId)
  } catch (error) {
    console.error('Failed to check audio availability', error)
    return false
  }
}
