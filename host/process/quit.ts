import { app } from 'electron'
import type { MainWindow, ScribeState, SendScribeCommand, WriteLog } from '../contracts.ts'

const timeLimitMs = 10_000
/** Leaves the native helper time to flush its audio. */
const helperStopMs = timeLimitMs - 3500
const quittingMs = 1000
const saveCheckMs = 500
const maxSaveChecks = 8

interface QuitControl {
  /** True while a recording runs or its last audio is uploading. */
  isBusy(): boolean
  /** True during a quit, when closing a window closes it instead of hiding it. */
  isQuitting(): boolean
  onBeforeQuit(event: { preventDefault(): void }): void
  /** Closing the only window on Windows ends the program, so the page gets time to save as well. */
  onLastClose(): void
  /**
   * A page with unsaved edits blocks its unload and saves them. True if the quit will be repeated after that. If the saves
   * go on failing, the quit ends, and the doctor has to decide.
   */
  waitForSaves(): boolean
  /** The updater is about to replace the program. */
  onBeforeUpdate(): void
  /** The server has confirmed the end of a session. */
  sessionEnded(sessionId: string): void
  /** The recording page is gone, so there is nothing left to wait for. */
  pageLost(): void
}

/**
 * Defers a quit while a recording runs or its last audio is uploading: the page is asked to stop, and the quit resumes
 * once the session has ended, or after 10 s. A second quit request is not deferred.
 */
export function createQuitControl(options: {
  scribe: ScribeState
  mainWindow: Pick<MainWindow, 'destroy'>
  sendScribeCommand: SendScribeCommand
  writeOverlayLog: WriteLog
  /** Stops a recording that the native helper is making. */
  stopActiveNativeSession?: () => void
}): QuitControl {
  const { scribe, mainWindow, sendScribeCommand, writeOverlayLog, stopActiveNativeSession } = options
  let isQuitting = false
  let quitDeferred = false
  let forced = false
  let isUpdating = false
  let saveChecks = 0
  let quittingTimer: NodeJS.Timeout | undefined
  let saveTimer: NodeJS.Timeout | undefined
  let forceQuitTimer: NodeJS.Timeout | undefined
  let helperStopTimer: NodeJS.Timeout | undefined
  let wasRecording = false
  /** After "processing" the page still uploads, and then ends the session. */
  let finishing = false
  let lastEnded: string | null = null

  const isBusy = () => scribe.recordingRunning || finishing

  function stopWaiting(): void {
    quitDeferred = false
    clearTimeout(forceQuitTimer)
    clearTimeout(helperStopTimer)
  }

  function resumeWhenDone(): void {
    if (!quitDeferred || isBusy()) return
    stopWaiting()
    writeOverlayLog('recording stopped; resuming deferred quit')
    app.quit()
  }

  function quitAnyway(): void {
    stopWaiting()
    if (scribe.recordingRunning) {
      writeOverlayLog('recording did not stop before quit timeout; forcing quit')
      forced = true
      isQuitting = true
      mainWindow.destroy()
    }
    // The next start uploads what is left
    finishing = false
    app.quit()
  }

  function beginQuit(): void {
    isQuitting = true
    // If something cancels the quit, closing the window must hide it again.
    clearTimeout(quittingTimer)
    if (!forced) quittingTimer = setTimeout(() => (isQuitting = false), quittingMs).unref()
  }

  scribe.changed.add(() => {
    const { processingStatus, sessionId } = scribe.hostScribeStatus
    if (scribe.recordingRunning) lastEnded = null
    const isProcessing = processingStatus.toLowerCase() === 'processing'
    finishing = isProcessing && (wasRecording || finishing) && lastEnded !== sessionId
    wasRecording = scribe.recordingRunning
    resumeWhenDone()
  })

  return {
    isBusy,
    isQuitting: () => isQuitting,
    onBeforeQuit(event) {
      if (isBusy() && !quitDeferred && !forced) {
        event.preventDefault()
        quitDeferred = true
        isQuitting = false
        writeOverlayLog('quit requested during recording; stopping session first')
        if (scribe.recordingRunning) sendScribeCommand('stop', 'app-quit')
        forceQuitTimer = setTimeout(quitAnyway, timeLimitMs)
        if (stopActiveNativeSession) helperStopTimer = setTimeout(stopActiveNativeSession, helperStopMs)
        return
      }
      beginQuit()
    },
    onLastClose: beginQuit,
    waitForSaves() {
      if (!isQuitting || isUpdating || scribe.recordingRunning) return false
      if (saveChecks >= maxSaveChecks) {
        stopWaiting()
        saveChecks = 0
        isQuitting = false
        return false
      }
      saveChecks++
      clearTimeout(saveTimer)
      saveTimer = setTimeout(() => app.quit(), saveCheckMs)
      return true
    },
    onBeforeUpdate() {
      isQuitting = true
      isUpdating = true
    },
    sessionEnded(sessionId) {
      lastEnded = sessionId
      if (sessionId !== scribe.hostScribeStatus.sessionId) return
      finishing = false
      resumeWhenDone()
    },
    pageLost() {
      finishing = false
      resumeWhenDone()
    },
  }
}
