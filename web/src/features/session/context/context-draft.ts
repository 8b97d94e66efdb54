import type { JSONContent } from '@tiptap/core'
import { AutosaveTimer } from '@common/autosave-timer.ts'
import { hasUnsavedChanges, useAppStore, type DocumentSaveStatus } from '@/core/store'
import { loadDocument, storedMarkdownToJson } from '@/features/editor'
import { documentSaveQueue, retrySaveLater } from '@/features/note/documents'
import { blocksToMarkdown } from '@/features/note/sections'
import {
  contextSavers,
  ensureContextDocument,
  findContextDocument,
  whenCreated,
} from '@/features/recording/engine'
import { inContextOrder } from './context-order'

export interface ContextText {
  blocks: JSONContent[]
  markdown: string
}

/** The open editor. Both do nothing once it is gone. */
export interface EditorAccess {
  read(): ContextText | undefined
  /** Called with the stored text if that could only be read after the editor had opened. */
  prepend(blocks: JSONContent[]): void
}

/** After such a pause, another computer may have changed the context. */
const PAUSE_MS = 20_000

const NOTHING: ContextText = { blocks: [], markdown: '' }

const concat = (first: ContextText, second: ContextText): ContextText => ({
  blocks: [...first.blocks, ...second.blocks],
  markdown: [first.markdown.trim(), second.markdown].filter(Boolean).join('\n\n'),
})

/** By session: text that was typed while the stored context could not be read. It outlives the tab. */
const additions = new Map<string, ContextText>()
/** By session. */
const latestDrafts = new Map<string, ContextDraft>()

/**
 * The context document, for as long as its tab is open.
 *
 * The editor may open without the stored text, because the read failed or the document did not exist yet. In
 * that case nothing is written until a read has succeeded, and what was typed is appended to the stored text.
 */
export class ContextDraft {
  private readonly sessionId: string
  private editor: EditorAccess | undefined
  /** Undefined until it has been read. From then on the editor holds it too. */
  private stored: ContextText | undefined
  /** As this page has last read or written it. */
  private known: JSONContent[] = []
  private changedAt = Date.now()
  private revision = 0
  private runningSave: { revision: number; result: Promise<boolean> } | undefined
  private readonly autosave = new AutosaveTimer(() => {
    // On a slow network the saves would pile up
    if (this.runningSave) this.autosave.restart()
    else void this.saveAfterPause()
  })

  constructor(sessionId: string) {
    this.sessionId = sessionId
  }

  /** What the editor starts with. */
  open(editor: EditorAccess): Promise<{ blocks: JSONContent[]; hasFailed: boolean }> {
    this.editor = editor
    latestDrafts.set(this.sessionId, this)
    contextSavers.set(this.sessionId, () => this.save().catch(() => false))
    return inContextOrder(this.sessionId, async () => {
      // The page remounts if the server gives the session another id, which would lose typed text.
      await whenCreated(this.sessionId)
      const document = findContextDocument(this.sessionId)
      if (document) this.stored = await this.readStored(document.document_id)
      // Another computer may have written one meanwhile
      else void ensureContextDocument(this.sessionId).then(() => this.editor?.read() && this.reload())
      const { blocks } = concat(this.stored ?? NOTHING, additions.get(this.sessionId) ?? NOTHING)
      return { blocks, hasFailed: document !== undefined && !this.stored }
    })
  }

  /** Tries again to read the stored text into the editor. */
  reload(): Promise<boolean> {
    return inContextOrder(this.sessionId, async () => (await this.ensureRead()) !== null)
  }

  handleContextChange(): void {
    if (this.wasPaused()) void this.addFromElsewhere()
    this.changedAt = Date.now()
    this.revision++
    this.setStatus('typing')
    this.autosave.restart()
  }

  private wasPaused = () => Date.now() - this.changedAt > PAUSE_MS

  /** The timer is that late if the computer slept in between. */
  private async saveAfterPause(): Promise<void> {
    if (this.wasPaused()) await this.addFromElsewhere()
    await this.save()
  }

  /**
   * Reads the editor at once, so it may be called while the editor unmounts. Writes only if something is
   * unsaved.
   */
  save(): Promise<boolean> {
    const { revision, runningSave } = this
    this.autosave.stop()
    if (runningSave?.revision === revision) return runningSave.result
    if (!hasUnsavedChanges(this.sessionId, 'context')) return Promise.resolve(true)
    const typed = this.editor?.read()
    if (!typed) return Promise.resolve(false)

    const includesStored = this.stored !== undefined
    const result = inContextOrder(this.sessionId, async () => {
      const isSaved = await this.write(typed, includesStored)
      if (this.revision === revision) this.setStatus(isSaved ? 'synced' : 'error')
      if (this.runningSave?.revision === revision) this.runningSave = undefined
      return isSaved
    })
    this.runningSave = { revision, result }
    return result
  }

  private async write(typed: ContextText, includesStored: boolean): Promise<boolean> {
    const { sessionId } = this
    const documentId = await this.ensureRead()
    if (!documentId || !this.stored) {
      additions.set(sessionId, typed)
      retrySaveLater(`context of ${sessionId}`, async () => latestDrafts.get(sessionId)!.retry())
      return false
    }
    // From here on the save queue keeps the text if the write fails.
    additions.delete(sessionId)
    const { blocks, markdown } = includesStored ? typed : concat(this.stored, typed)
    useAppStore.getState().setSessionV2Document(sessionId, documentId, { content: markdown })
    const json = { type: 'doc', content: blocks }
    this.known = blocks
    return documentSaveQueue({
      sessionId,
      documentId,
      statusKey: 'context',
      json,
      markdown,
      preserveTyping: true,
    })
  }

  /** Saves what `save` could not, also once the tab has been left. */
  retry(): Promise<boolean> {
    if (this.editor?.read()) return this.save()
    return inContextOrder(this.sessionId, async () => {
      const typed = additions.get(this.sessionId)
      return !typed || this.write(typed, false)
    })
  }

  /** Takes over what another computer has written, which the next save would overwrite. */
  private addFromElsewhere(): Promise<void> {
    return inContextOrder(this.sessionId, async () => {
      const documentId = findContextDocument(this.sessionId)?.document_id
      const { known } = this
      const latest = documentId && this.stored && (await this.readStored(documentId))
      const shown = this.editor?.read()
      if (!latest || !shown) return
      const texts = new Set(['', ...[...known, ...shown.blocks].map((block) => blocksToMarkdown([block]))])
      const added = latest.blocks.filter((block) => !texts.has(blocksToMarkdown([block])))
      if (added.length === 0) return
      this.editor?.prepend(added)
      this.handleContextChange()
    })
  }

  /** Resolves to the document's id once its text has been read; null if that fails. */
  private async ensureRead(): Promise<string | null> {
    const documentId = await ensureContextDocument(this.sessionId)
    if (!documentId || this.stored) return documentId
    this.stored = await this.readStored(documentId)
    if (this.stored) this.editor?.prepend(this.stored.blocks)
    return this.stored ? documentId : null
  }

  private async readStored(documentId: string): Promise<ContextText | undefined> {
    const content = await loadDocument(this.sessionId, documentId)
    if (content.status !== 'ready') return content.status === 'empty' ? NOTHING : undefined
    const isMarkdown = content.source === 'markdown'
    const json = isMarkdown ? storedMarkdownToJson(content.initialValue) : content.initialJSON
    const blocks = json.content ?? []
    this.known = blocks
    return { blocks, markdown: isMarkdown ? content.initialValue : blocksToMarkdown(blocks) }
  }

  private setStatus(status: DocumentSaveStatus): void {
    useAppStore.getState().setDocSaveStatus(this.sessionId, 'context', status)
  }
}
