/*
 * The editor page for a template, used both to create and to edit. On its first render it settles
 * which template is open: the one already put into the store, or a draft left on this page when
 * the doctor comes back by reload or history. Each change goes into the store and then into the
 * stored draft, and saving is left to `useSaveTemplate`. If there is nothing to edit, the page
 * gives way to the template list.
 */
import { useState } from 'react'
import { Navigate, NavigationType, useNavigationType } from 'react-router'
import { useAppStore, type EditableTemplate } from '@/core/store'
import { Button, Dialog, DialogContent, DialogTrigger, Field, Input, onDemand, Skeleton } from '@/core/ui'
import { TEMPLATES_ROUTE } from './routes'
import { draftLeftOn, isBeingSaved, keepTemplateDraft, resumeDraft } from './template-draft'
import { TemplatePageHeader } from './template-page-header'
import { useSaveTemplate } from './use-save-template'

/**
 * Loaded only when an editor is shown. Until then the skeleton holds its place.
 */
const MarkdownEditor = onDemand(
  async () => (await import('./markdown-editor')).MarkdownEditor,
  <Skeleton className="h-[calc(100dvh-19rem)]" />,
)

export const TemplateCreatePage = () => <TemplateEditorPage mode="create" />
export const TemplateEditPage = () => <TemplateEditorPage mode="edit" />

function TemplateEditorPage({ mode }: { mode: 'create' | 'edit' }) {
  const { isSaving, saveTemplate } = useSaveTemplate()
  // A reload and the browser's back and forward count as Pop. The application's own links push,
  // and then the store has just been filled by `openTemplate` or `resumeDraft`, so no draft is
  // looked up.
  const isReturning = useNavigationType() === NavigationType.Pop
  // The initializer runs during the first render, before the children read the title and
  // instructions from the store. In an effect it would come too late for `TemplateEditor`, which
  // reads the instructions once.
  const [isOpen] = useState(() => {
    // Saving it once more would create a second template.
    if (isReturning && isBeingSaved(mode)) return false
    // False when the page was reached by a link, undefined when no draft was left here. In both
    // cases the store stays as it is.
    const draft = isReturning && draftLeftOn(mode)
    if (draft) resumeDraft(draft)
    // A new template may start from an empty store, but editing needs one that is already there.
    return mode === 'create' || useAppStore.getState().templateData !== null
  })
  // A reload forgets which template was open, unless it had been changed
  if (!isOpen) return <Navigate to={TEMPLATES_ROUTE} replace />
  return (
    <div className="@container">
      <TemplatePageHeader mode={mode} isSaving={isSaving} onSave={() => void saveTemplate()} />
      {/* What was typed during the save would be lost when the page is left. */}
      <div inert={isSaving} className="grid items-start gap-5 p-5 @2xl:grid-cols-3">
        <TemplateEditor />
        <TemplateHelpPanel />
      </div>
    </div>
  )
}

/**
 * Takes only the fields that changed. The merge keeps the others, such as the id.
 */
function changeTemplate(change: EditableTemplate): void {
  const { templateData, setTemplateData } = useAppStore.getState()
  setTemplateData({ ...templateData, ...change })
  // Must follow the store update, since it takes the template from the store and not from an
  // argument.
  keepTemplateDraft()
}

function TemplateEditor() {
  // The name is a controlled input, so it subscribes to the store and renders on each change.
  const title = useAppStore((state) => state.templateData?.title ?? '')
  // Read once without subscribing: the markdown editor holds the text from then on, and typing
  // there need not render this component again.
  const [instructions] = useState(() => useAppStore.getState().templateData?.desc ?? '')
  return (
    <div className="min-w-0 space-y-4 rounded-lg border bg-surface p-4 shadow-card @2xl:col-span-2">
      <Field label="Template Name">
        {(control) => (
          <Input
            {...control}
            placeholder="Add template name"
            maxLength={100}
            value={title}
            onChange={(event) => changeTemplate({ title: event.target.value })}
          />
        )}
      </Field>
      <div>
        <p className="mb-1.5 font-medium">Template Instructions</p>
        <MarkdownEditor
          label="Template Instructions"
          placeholder="Specify details about the content, structure, and rules to be applied to your notes."
          initialValue={instructions}
          onChange={(desc) => changeTemplate({ desc })}
        />
      </div>
    </div>
  )
}

/**
 * Each tip is also its React key, so no two may be the same.
 */
const TIPS = [
  'Start with a brief consultation overview.',
  'Use markdown headings (## History, ## Plan) to define sections.',
  'List key items to capture (eg. symptoms, medications, advice).',
  'Specify phrasing preferences and what to avoid.',
]

function TemplateHelpPanel() {
  return (
    <aside className="space-y-3 text-xs text-ink-soft [&_h2]:mb-0.5 [&_h2]:text-sm [&_h2]:font-semibold [&_h2]:text-ink">
      <section>
        <h2>Need help with creating template?</h2>
        <p>
          Customize your template to better suit your workflow. You can write instructions in markdown to
          structure your notes.
        </p>
      </section>
      <section>
        <h2>How Templates Work</h2>
        <p>
          NalvoScribe will use these instructions as a guide whenever you record a session with this template.
          Describe what you want to see in the final note, rather than filling fixed fields.
        </p>
      </section>
      <section>
        <h2>Tips</h2>
        <ul className="list-disc space-y-0.5 pl-4">
          {TIPS.map((tip) => (
            <li key={tip}>{tip}</li>
          ))}
        </ul>
      </section>
      <p className="border-t pt-3">Read our documentation on creating and managing templates.</p>
      <TemplateGuide />
    </aside>
  )
}

/**
 * Shown with its line breaks kept, so the blank lines and the missing indentation here are what
 * the doctor sees.
 */
const EXAMPLE = `A follow-up visit for diabetes. Keep it brief.

## History
Symptoms since the last visit, and missed doses.

## Examination
Weight, blood pressure and the foot check.

## Plan
Medicines with their doses, tests, and the next visit.
Leave out anything that was not discussed.`

function TemplateGuide() {
  return (
    <Dialog>
      <DialogTrigger asChild>
        <Button variant="outline" size="sm">
          View Template Creation Guide
        </Button>
      </DialogTrigger>
      <DialogContent title="Template Creation Guide" className="space-y-3">
        <p>Say what the visit is for, then add a heading for each section and say what belongs under it:</p>
        <pre className="rounded-md border bg-sunken p-3 font-sans whitespace-pre-wrap">{EXAMPLE}</pre>
        <p>
          A saved template is active at once, so sessions offer it. To have every new session use it, choose
          it under Default Output Format(s) in your user defaults.
        </p>
      </DialogContent>
    </Dialog>
  )
}
