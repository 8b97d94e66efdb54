/*
 * Shows one published note in a read-only editor and lets its sections be ticked and copied. Each
 * publish seen in the store remounts the inner component, which loads the note again and reports a
 * failure to the parent and to telemetry. A loaded note is prepared once per mount, and its ticks
 * live in the component. The copy button's state and actions are handed up through setCopyState,
 * while text copied with the keyboard passes through a clipboard plugin.
 */
import { Extension, type JSONContent } from '@tiptap/core'
import { Fragment, Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { useSession } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { buildNoteEditorExtensions, SectionSelectionContext, TiptapWysiwygEditor } from '@/features/editor'
import { sessionDocumentOf, type RecordDocument } from '@/features/note/documents'
import { PanelMessage, toggled, type ScribeDocumentRequest } from '@/features/records/kit'
import { NO_TICKS, useTicks } from '@/features/records/view'
import { withDays } from '../../for-another-session'
import type { CopyFlow } from '../copy/copy-flow'
import { childrenOf } from '../merge/nodes'
import { loadPublishedRecord, type PublishedRecordResult } from './load-published-record'
import { wrapLooseBlocks } from './wrap-loose-blocks'

interface PublishedRecordViewerProps extends Partial<
  Pick<ScribeDocumentRequest, 'date' | 'setCopyState' | 'onUnavailable'>
> {
  sessionId: string
  documentId: string
  /** Without it no section can be selected. */
  onCopySections?: CopyFlow['onCopyPublishedSections']
}

/** A published note, read-only, whose sections can be selected and copied. */
export function PublishedRecordViewer(props: PublishedRecordViewerProps) {
  const reload = usePublishCount(props.sessionId, props.documentId)
  // The new key discards the ticks and the prepared JSON, which are set only on mount and would
  // otherwise stay those of the earlier version.
  return <PublishedVersion key={`${props.documentId}:${reload}`} {...props} reload={reload} />
}

/** How often this session has published the note since the viewer opened. */
function usePublishCount(sessionId: string, documentId: string): number {
  const isPublished = useSession(
    sessionId,
    (session) => sessionDocumentOf(session, documentId)?.publish.emr_webhook?.status === 'success',
  )
  const [seen, setSeen] = useState({ isPublished, count: 0 })
  // Setting state during render makes React render again at once with the new count. Only a change
  // to success counts: a note that is published when the viewer opens starts at 0, stays at 0 when
  // it leaves success and reaches 1 when it returns.
  if (seen.isPublished !== isPublished) setSeen({ isPublished, count: seen.count + Number(isPublished) })
  return seen.count
}

function PublishedVersion({ reload, ...props }: PublishedRecordViewerProps & { reload: number }) {
  const { sessionId, documentId, onUnavailable } = props
  const [result, setResult] = useState<PublishedRecordResult | null>(null)

  // An effect event sees the latest props, so a new onUnavailable callback does not start another
  // load.
  const show = useEffectEvent((loaded: PublishedRecordResult) => {
    setResult(loaded)
    if (loaded.kind === 'ready') return
    const { reason, error } = loaded
    const ids = { session_id: sessionId, doc_id: documentId }
    const extra = { action: 'scribe_record_open_failed', ...ids }
    if (error) telemetry.error(error, { domain: 'api', component: 'voice_api', extra })
    else telemetry.log({ name: 'scribe_record_open_blocked', properties: { ...ids, reason } })
    onUnavailable?.(reason)
  })
  useEffect(() => {
    let isWanted = true
    telemetry.log({
      name: 'scribe_record_open_requested',
      properties: { session_id: sessionId, doc_id: documentId, reload },
    })
    // After a publish the cache is bypassed. A result that arrives after the effect was cleaned up
    // is dropped.
    void loadPublishedRecord(documentId, reload > 0).then((loaded) => isWanted && show(loaded))
    return () => {
      isWanted = false
    }
  }, [sessionId, documentId, reload])

  if (!result) return <PanelMessage busy />
  // An unavailable note renders nothing here; the parent has learned the reason from
  // onUnavailable.
  return result.kind === 'ready' && <SelectableNote {...props} document={result.document} />
}

const keyOf = (section: JSONContent) => String(section.attrs?.sectionKey ?? '')
const ignoreChange = () => {}

/** What is selected and copied with the keyboard gets the record's day, as copied sections do. */
const datedClipboard = (date: string | undefined) =>
  Extension.create({
    name: 'datedClipboard',
    // Before the extension that writes the clipboard
    priority: 1000,
    addProseMirrorPlugins: () => [
      new Plugin({
        props: {
          transformCopied({ content, openStart, openEnd }, { state }) {
            const dated = withDays({ type: 'doc', content: content.toJSON() as JSONContent[] }, date)
            // The open depths are taken over unchanged, so the dated content must keep the nesting
            // of the original at both ends.
            return new Slice(Fragment.fromJSON(state.schema, dated.content), openStart, openEnd)
          },
        },
      }),
    ],
  })

function SelectableNote(props: PublishedRecordViewerProps & { document: RecordDocument }) {
  const { documentId, date, document, onCopySections, setCopyState } = props
  const [extensions] = useState(() => [
    ...buildNoteEditorExtensions({ highlightNotCodified: false }),
    datedClipboard(date),
  ])
  // Keys come last, since they are checked among the top-level nodes as they finally stand. A note
  // without JSON is shown from its markdown and offers no sections to copy.
  const [json] = useState(() =>
    document.tiptapJson ? withDistinctKeys(wrapLooseBlocks(document.tiptapJson)) : undefined,
  )
  const [selectedKeys, setSelectedKeys] = useTicks()
  const selection = useMemo(
    () => ({ selectedKeys, toggle: (key: string) => setSelectedKeys((keys) => toggled(keys, key)) }),
    [selectedKeys, setSelectedKeys],
  )

  useEffect(() => {
    const sections = childrenOf(json).filter(({ type }) => type === 'sectionBlock')
    if (!onCopySections || sections.length === 0) return undefined
    // Comparing the sizes is enough because each section has a key of its own.
    const allSelected = selectedKeys.size === sections.length
    setCopyState?.({
      selectedCount: selectedKeys.size,
      total: sections.length,
      allSelected,
      toggleAll: () => setSelectedKeys(allSelected ? NO_TICKS : new Set(sections.map(keyOf))),
      async copy(anchor) {
        // No ticks means the whole note: of four sections, none ticked copies four and two ticked
        // copies two.
        const chosen = sections.filter(
          (section) => selectedKeys.size === 0 || selectedKeys.has(keyOf(section)),
        )
        const isCopied = await onCopySections(chosen, documentId, anchor, date)
        // The ticks stay if nothing was copied, so the user can try again.
        if (isCopied) setSelectedKeys(NO_TICKS)
        return isCopied
      },
    })
    // Also runs before each update, so the parent does not keep a copy action with outdated ticks.
    return () => setCopyState?.(null)
  }, [json, selectedKeys, setSelectedKeys, documentId, date, onCopySections, setCopyState])

  return (
    <SectionSelectionContext value={onCopySections ? selection : null}>
      <TiptapWysiwygEditor
        initialJSON={json}
        initialValue={document.markdown}
        customExtensions={extensions}
        editable={false}
        showToolbar={false}
        onChange={ignoreChange}
      />
    </SectionSelectionContext>
  )
}

/** Sections are selected by key, and a stored one may have none (a lab table made by a copy) or share another's. */
function withDistinctKeys(document: JSONContent): JSONContent {
  const content = childrenOf(document).map((node, index, all) => {
    // The first node with a key keeps it. Sections keyed "a", "a" and nothing become "a",
    // "section:1" and "section:2"; with a shared key, one tick would select both.
    const isDistinct = keyOf(node) && all.findIndex((other) => keyOf(other) === keyOf(node)) === index
    if (node.type !== 'sectionBlock' || isDistinct) return node
    return { ...node, attrs: { ...node.attrs, sectionKey: `section:${index}` } }
  })
  return { ...document, content }
}
