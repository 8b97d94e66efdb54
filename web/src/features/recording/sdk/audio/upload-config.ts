import type { RecorderConfig } from '../contracts'

/** Recorders upload presigned forms: a plain URL is refused here, before anything is recorded. */
export function requireUploadConfig({ upload, storageProvider }: RecorderConfig, kind: string): void {
  if (typeof upload !== 'object' || upload === null)
    throw new Error(`Upload payload is required for ${kind} recording`)
  if (!storageProvider?.trim()) throw new Error(`Storage provider is required for ${kind} recording`)
}
