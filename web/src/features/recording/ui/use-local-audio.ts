import { useCallback, useEffect, useState } from 'react'
import { getBlobStore } from '@/core/platform'
import { downloadLocalAudio } from '../engine/interrupted/local-audio-store'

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
    await downloadLocalAudio(sessionId)
    setIsDownloading(false)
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
