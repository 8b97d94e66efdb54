/*
 * Keeps the files a doctor attaches to the next message and hands them over when it is sent.
 * Picked files are checked one by one, then together with those already attached; taking them
 * checks the batch again, adds the limit for the chat and empties the list. The list lives in a
 * store outside React, and the hook turns it into chips for the composer. Telemetry gets counts,
 * types and reasons, but no file names.
 */
import { useMemo, useState } from 'react'
import { createStore, useStore } from 'zustand'
import { useFilePicker } from '@/core/platform/react'
import { logAskAiEvent } from '@/core/telemetry'
import { toast } from '@/core/ui'
import type { Attachments } from '../../panel/chrome/composer'
import type { OpenPreview } from '../view/use-file-preview'
import {
  ASK_AI_ATTACHMENT_TYPES,
  checkAttachmentBatch,
  checkAttachmentFile,
  checkChatAllowance,
  toChip,
  type AttachmentProblem,
} from './attachment-rules'

type PickFiles = (options: { accept: string; multiple: boolean }) => Promise<File[]>

const showProblem = ({ title, description }: AttachmentProblem) => toast.error(title, { description })

/** The files of one chat's next message. Its actions always see the latest list, even before a re-render. */
function createChatAttachments(sessionId: string, pickFiles: PickFiles, openPreview: OpenPreview) {
  const store = createStore<{ id: string; file: File }[]>(() => [])
  const attached = store.getState
  const log = (event: string, properties: object) => logAskAiEvent(event, sessionId, properties)
  // Only ever goes up, so the id of a removed file is not given to a later one.
  let nextId = 0
  // Counts files handed over by takeFiles; those merely attached do not use up the chat's
  // allowance.
  let sentCount = 0

  function accept(picked: File[]): void {
    if (picked.length === 0) return log('attach_blocked', { reason: 'nothing_picked' })
    // A file that passes gives null, which becomes [] and vanishes, so only the problems remain.
    const problems = picked.flatMap((file) => checkAttachmentFile(file) ?? [])
    // One toast is enough for several bad files. The valid ones from the same pick still go on to
    // be attached.
    if (problems[0]) {
      showProblem(problems[0])
      log('attach_blocked', {
        reason: 'invalid_file',
        rejected: problems.length,
        types: picked.map(({ type }) => type),
      })
    }
    const added = picked
      .filter((file) => !checkAttachmentFile(file))
      .map((file) => ({ id: `attachment-${nextId++}`, file }))
    if (added.length === 0) return
    // The new files are added together or not at all: with 1 attached and 2 picked, the 3 exceed
    // the limit of 2, so the list stays at 1.
    const candidates = [...attached(), ...added]
    const problem = checkAttachmentBatch(candidates.map(({ file }) => file))
    if (problem) {
      showProblem(problem)
      return log('attach_blocked', { reason: 'message_limit', count: candidates.length })
    }
    // The true replaces the state. Without it zustand would merge the array into a plain object,
    // and the list methods would fail.
    store.setState(candidates, true)
    log('attach_added', { added: added.length, attached: candidates.length })
  }

  const actions: Omit<Attachments, 'files'> = {
    onAdd() {
      log('attach_requested', { attached: attached().length })
      // As the second argument of then, the error toast covers a failed pick only, not an error
      // thrown by accept.
      pickFiles({ accept: ASK_AI_ATTACHMENT_TYPES.join(', '), multiple: true }).then(accept, () =>
        toast.error('The file could not be read. Please try again.'),
      )
    },
    onRemove(id) {
      log('attach_removed', { attached: attached().length })
      store.setState((list) => list.filter((entry) => entry.id !== id), true)
    },
    onOpen(id) {
      log('file_preview_requested', { source: 'attached' })
      // Looked up at the time of the click, so a file removed meanwhile is logged as missing
      // instead of opened.
      const file = attached().find((entry) => entry.id === id)?.file
      if (file) openPreview({ name: file.name, blob: file }, 'attached')
      else log('file_preview_blocked', { source: 'attached', reason: 'file_missing' })
    },
  }

  /** Hands the files over for sending; null, and a toast, when they are over a limit. */
  function takeFiles(): File[] | null {
    const files = attached().map(({ file }) => file)
    // The chat's allowance is checked only if the batch passes, so the doctor sees one problem at
    // a time.
    const problem = checkAttachmentBatch(files) ?? checkChatAllowance(files.length, sentCount)
    if (problem) {
      showProblem(problem)
      // The files stay attached, so the doctor can remove some and send again.
      return null
    }
    // Reached only after both checks, so a refused message uses up no allowance. With nothing
    // attached this adds 0 and returns [], which is not a refusal.
    sentCount += files.length
    store.setState([], true)
    return files
  }

  return { store, actions, takeFiles }
}

export function useChatAttachments(sessionId: string, openPreview: OpenPreview) {
  const picker = useFilePicker()
  // The initialiser runs once per mount, so the list and the sent count survive re-renders. It
  // also keeps the sessionId and openPreview of the first render, which is why another session
  // needs a new mount.
  const [{ store, actions, takeFiles }] = useState(() =>
    createChatAttachments(sessionId, (options) => picker.pickFiles(options), openPreview),
  )
  const attached = useStore(store)
  // The actions stay the same for the whole mount, so this object changes only when the list does.
  const attach: Attachments = useMemo(
    () => ({ ...actions, files: attached.map(({ id, file }) => toChip(id, file)) }),
    [actions, attached],
  )
  return { attach, takeFiles }
}
