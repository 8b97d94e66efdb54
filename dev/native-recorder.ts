// The recording half of the stand-in native helper: it writes the local store as the real helper does, through a
// connection of its own. It has no microphone; a chunk is written when a test asks for one.
import { randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'

/** An MP3 frame header (16 kHz, mono, 128 kbit/s), followed by the serial number to tell chunks apart. */
export const sampleChunk = (serial: number) => Uint8Array.of(0xff, 0xf3, 0xc8, 0xc0, serial)

export function createNativeRecorder(folder: string, emit: (name: string, payload: object) => void) {
  const database = new DatabaseSync(join(folder, 'nalvoscribe.db'), { timeout: 5000 })
  const run = (sql: string, ...values: (string | number | null)[]) => database.prepare(sql).run(...values)
  let current: { localSessionId: string; state: 'recording' | 'paused'; chunkCount: number } | null = null
  let level: unknown = 'medium'

  const refuse = (code: string, message: string) => Object.assign(new Error(message), { code })
  function recording() {
    if (!current) throw refuse('NOT_RECORDING', 'No session is being recorded')
    return current
  }

  function setState(state: 'recording' | 'paused') {
    const session = recording()
    session.state = state
    run(
      'UPDATE sessions SET session_status = ? WHERE local_session_id = ?',
      state === 'paused' ? 'pause' : 'ongoing',
      session.localSessionId,
    )
    return {}
  }

  /** With `withRow: false` it simulates a helper that crashed after writing the file but before inserting its row. */
  function writeChunk({ withRow = true } = {}): void {
    const session = recording()
    const { localSessionId } = session
    const serial = ++session.chunkCount
    const chunkFolder = join(folder, 'audio-chunks', localSessionId)
    mkdirSync(chunkFolder, { recursive: true })
    writeFileSync(join(chunkFolder, `${serial}.mp3`), sampleChunk(serial))
    if (!withRow) return
    run(
      `INSERT INTO chunks (chunk_id, local_session_id, session_chunk_serial_number, chunk_name, chunk_time)
       VALUES (?, ?, ?, ?, ?)`,
      randomUUID(),
      localSessionId,
      serial,
      `${serial}.mp3`,
      Date.now(),
    )
    emit('chunk_ready', { localSessionId, serial })
  }

  const requests: Record<string, (payload: Record<string, string>) => object> = {
    'session.start'({ localSessionId = '', workspaceId = '', userOid = '', startTime = Date.now() }) {
      if (current) throw refuse('ALREADY_RECORDING', 'A session is being recorded')
      run(
        `INSERT INTO sessions (local_session_id, session_status, start_time, workspace_id, user_oid)
         VALUES (?, 'ongoing', ?, ?, ?)`,
        localSessionId,
        startTime,
        workspaceId,
        userOid,
      )
      current = { localSessionId, state: 'recording', chunkCount: 0 }
      return { systemAudio: true, voiceProcessing: false, startTime }
    },
    'session.pause': () => setState('paused'),
    'session.resume': () => setState('recording'),
    'session.stop'() {
      writeChunk()
      const { localSessionId, chunkCount } = recording()
      run(
        `UPDATE sessions SET session_status = 'ended', end_time = ? WHERE local_session_id = ?`,
        Date.now(),
        localSessionId,
      )
      current = null
      setImmediate(() => emit('session.ended', { localSessionId, chunkCount, reason: 'stopped' }))
      return { chunkCount }
    },
    'session.status': () => current ?? { state: 'idle' },
    'recording.noiseSuppression.get': () => ({ level }),
    'recording.noiseSuppression.update': (payload) => ({ level: (level = payload['level']) }),
  }

  return { requests, writeChunk, run, close: () => database.close() }
}
