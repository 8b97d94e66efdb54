/*
 * Renders the sample note sections in the note editor, with the page address choosing the sections
 * and whether they can be edited. The address is read once as the module loads.
 */
import { everyKindSections } from '@services/sample/every-kind-note.ts'
import { buildNoteEditorExtensions, TiptapWysiwygEditor } from '@/features/editor'
import { sectionsToDocument } from '@/features/note/sections'

const query = new URLSearchParams(window.location.search)
const only = query.get('only')?.split(',')
/**
 * `empty` wins over `only`. Without `only` the optional call yields undefined and `?? true` keeps
 * each section; `only=VITAL_TABLE` keeps just that kind.
 */
const sections = query.has('empty')
  ? []
  : everyKindSections.filter(({ kind }) => only?.includes(kind) ?? true)

/** A note in the editor: `&readonly`, `&empty`, `&only=VITAL_TABLE,FOLLOW_UP`. The editor is `window.editor`. */
export function NoteScreen() {
  return (
    <div className="flex h-full flex-col overflow-y-auto bg-surface">
      <TiptapWysiwygEditor
        initialJSON={sectionsToDocument({ sections })}
        customExtensions={buildNoteEditorExtensions()}
        editable={!query.has('readonly')}
        favouriteNote={{ documentId: 'sample', documentName: 'Clinical Notes' }}
        onChange={() => console.info('changed')}
        onEditorReady={(editor) => Object.assign(window, { editor })}
      />
    </div>
  )
}
