/*
 * Answers a page's requests about stored recordings: listing them, uploading them again, and
 * reading or exporting their audio. Lists combine each session's row with its upload details and
 * chunks from the store, plus the live state from the sync. Audio is put together from the chunk
 * files on demand, for playback and export alike. Ids from the page are validated before they
 * reach the store or the sync. Upload requests only start work, and the page learns the outcome by
 * asking again.
 */
import { writeFile } from 'node:fs/promises'
import { BrowserWindow, dialog, type WebContents } from 'electron'
import { errorText } from '../../../common/error-text.ts'
import type { HostChannels } from '../../bridge/channels.ts'
import type { AudioExport, LocalSession, LocalSessionsPage } from '../../bridge/contract.ts'
import type { Reporting } from '../../contracts.ts'
import type { LocalStore } from '../store/local-store.ts'
import type { LocalSessionRow } from '../store/schema.ts'
import { CompleteSyncJob } from '../sync/complete-sync-job.ts'
import { parseStoredError } from '../sync/errors.ts'
import type { SessionSync } from '../sync/session-sync.ts'
import { isLocalSessionId } from './helper-requests.ts'

export type LocalSessionSummary = LocalSession

const pageSize = 100

/**
 * Throws before the id is used for a lookup or a file path, so something like ".." never gets that
 * far.
 */
function validateLocalSessionId(id: unknown): string {
  if (!isLocalSessionId(id)) throw new Error('Invalid localSessionId')
  return id
}

/** Lets a page list, upload and export the recordings in the local store. */
export function registerLocalSessionsIpc(
  channels: HostChannels,
  parts: { store: LocalStore; sync: SessionSync; reporting: Reporting },
): void {
  const { store, sync, reporting } = parts
  // A single job serves all pages, so the state request describes the same run that the sync-all
  // request started.
  const job = new CompleteSyncJob(parts)

  // Queries the store for the details and chunks of this one session, so a full page of 100
  // repeats these lookups 100 times. A session without upload details gets null for the service's
  // id. With three chunks of which two are synced, the counts are 3 and 2.
  function toLocalSessionSummary(session: LocalSessionRow): LocalSessionSummary {
    const id = session.local_session_id
    const meta = store.getSyncMeta(id)
    const chunks = store.listChunks(id)
    return {
      localSessionId: id,
      sessionStatus: session.session_status,
      startTime: session.start_time,
      endTime: session.end_time,
      workspaceId: session.workspace_id,
      userOid: session.user_oid,
      syncStatus: session.sync_status,
      syncState: sync.getSyncStatus(id)?.state ?? null,
      backendSessionId: meta?.backend_session_id ?? null,
      lastError: parseStoredError(meta?.last_error),
      chunksTotal: chunks.length,
      chunksSynced: chunks.filter((chunk) => chunk.sync_status === 'synced').length,
      chunks: chunks.map((chunk) => ({
        chunkId: chunk.chunk_id,
        serial: chunk.session_chunk_serial_number,
        chunkName: chunk.chunk_name,
        syncStatus: chunk.sync_status,
        chunkTime: chunk.chunk_time,
        syncTime: chunk.sync_time,
      })),
    }
  }

  function listLocalSessions(asked: number): LocalSessionsPage {
    // Anything but a whole number from 1 up gives the first page, so 0, -1 and 2.5 all become 1.
    // Page 2 skips (2 - 1) * 100 = 100 sessions.
    const page = Number.isInteger(asked) && asked >= 1 ? asked : 1
    const sessions = store.listSessions(pageSize, (page - 1) * pageSize).map(toLocalSessionSummary)
    return { page, pageSize, total: store.countSessions(), sessions }
  }

  // Joins the chunk files in the order the store lists them. An unknown session throws, while a
  // known one without chunks gives an empty array. One unreadable chunk fails the whole read, so
  // audio with a silent gap is not returned.
  function readSessionAudio(id: string): Uint8Array {
    if (!store.getSession(id)) throw new Error('Session not found')
    // Copied, since a small Buffer is a view of a shared pool, all of which would be sent over IPC
    return new Uint8Array(
      Buffer.concat(store.listChunks(id).map((chunk) => store.readChunkFile(id, chunk.chunk_name))),
    )
  }

  // Reports each outcome as a result and does not throw: the saved path, a cancelled dialog, or a
  // message. `cancelled` lets the page tell a user's choice from a failure.
  async function exportSessionAudio(page: WebContents, id: string): Promise<AudioExport> {
    try {
      const audio = readSessionAudio(id)
      // Checked before the dialog opens, so the user is not asked to choose a place for an empty
      // file.
      if (audio.length === 0) return { ok: false, cancelled: false, message: 'This session has no audio' }
      const request = {
        title: 'Export recording',
        defaultPath: `${id}.mp3`,
        filters: [{ name: 'MP3 audio', extensions: ['mp3'] }],
      }
      // Null when the page belongs to no window. The dialog then opens on its own instead of being
      // attached to one.
      const window = BrowserWindow.fromWebContents(page)
      const { canceled, filePath } = await (window
        ? dialog.showSaveDialog(window, request)
        : dialog.showSaveDialog(request))
      if (canceled || !filePath) return { ok: false, cancelled: true }
      // An existing file at the chosen path is overwritten.
      await writeFile(filePath, audio)
      return { ok: true, path: filePath }
    } catch (error) {
      reporting.reportError(error, {
        domain: 'localstore',
        component: 'export_audio',
        extra: { localSessionId: id },
      })
      return { ok: false, cancelled: false, message: errorText(error) }
    }
  }

  channels.handle('local-sessions:list', (_page, number) => listLocalSessions(number))
  // The properties are evaluated in order, so `state` is read after start() and already reflects
  // its effect.
  channels.handle('local-sessions:sync-all', () => ({ started: job.start(), state: job.getState() }))
  channels.handle('local-sessions:sync-state', () => job.getState())
  // Returns as soon as the restart is requested. `started` therefore says nothing about whether
  // the upload succeeds.
  channels.handle('local-sessions:sync-session', (_page, id) => {
    sync.restartSessionSync(validateLocalSessionId(id))
    return { started: true }
  })
  channels.handle('local-sessions:get-audio', (_page, id) => readSessionAudio(validateLocalSessionId(id)))
  // Validation happens outside the export's error handling, so an invalid id fails the call
  // instead of giving an export result.
  channels.handle('local-sessions:export-audio', (page, id) =>
    exportSessionAudio(page, validateLocalSessionId(id)),
  )
}
