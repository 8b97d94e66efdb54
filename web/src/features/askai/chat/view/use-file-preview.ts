/*
 * Holds at most one file for preview, together with an object URL made for its blob. `open` and
 * `close` log an event and replace that state; the effect on the state then revokes the old URL.
 */
import { useCallback, useEffect, useState } from 'react'
import { logAskAiEvent } from '@/core/telemetry'

export interface PreviewFile {
  name: string
  blob: Blob
}

export type ShownFile = PreviewFile & { url: string }

export type OpenPreview = (file: PreviewFile, source: 'attached' | 'sent' | 'generated') => void

export function useFilePreview(sessionId: string) {
  const [file, setFile] = useState<ShownFile | null>(null)
  // Revokes on replacement, on close and on unmount.
  useEffect(() => (file ? () => URL.revokeObjectURL(file.url) : undefined), [file])
  const open: OpenPreview = useCallback(
    (file, source) => {
      logAskAiEvent('file_preview_opened', sessionId, { source, type: file.blob.type, size: file.blob.size })
      setFile({ ...file, url: URL.createObjectURL(file.blob) })
    },
    [sessionId],
  )
  const close = () => {
    logAskAiEvent('file_preview_closed', sessionId)
    setFile(null)
  }
  return { file, open, close }
}
