import type { Editor } from '@tiptap/core'
import { noteNameOf, openEditorOf, sessionDocumentsOf } from '../session-lookups'
import { noteVersion, readAgentSections } from './agent-sections'

const asRead = new WeakMap<Editor, { messageId?: string; version: string }>()

export const rememberVersion = (editor: Editor, messageId: string | undefined, version: string) =>
  asRead.set(editor, { messageId, version })

let toldReply: string | undefined

/** True if the agent has been told of a change in this reply. Once nothing has changed since it read, it corrects that. */
export const wasToldOfChange = (messageId: string | undefined) => !!messageId && messageId === toldReply

/** Names the notes that the doctor has changed since the agent read them for this reply. Undefined if there are none. */
export function changedSinceRead(
  sessionId: string,
  messageId: string | undefined,
  exceptId?: string,
): string | undefined {
  const changed = sessionDocumentsOf(sessionId).filter(({ document_id }) => {
    const editor = openEditorOf(sessionId, document_id)
    const read = editor && document_id !== exceptId && asRead.get(editor)
    return read && read.messageId === messageId && read.version !== noteVersion(readAgentSections(editor))
  })
  if (!changed.length) return undefined
  toldReply = messageId
  const names = changed.map(({ document_id }) => `"${noteNameOf(sessionId, document_id)}" (${document_id})`)
  return `The doctor has changed ${names.join(' and ')} since you read it. Read it again now, and correct what you wrote if it says something else, such as an old dose.`
}
