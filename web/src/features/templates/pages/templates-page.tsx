/*
 * Shows the template list with a tab choice and a search, and starts preview, edit, delete and AI
 * creation from it. The full list and the library's ids come from two separate hooks, and the page
 * waits for both before it filters one by the other. The cards that remain go to a grid that
 * mounts them in batches. One set of card actions serves every card; it reports back which ids are
 * being deleted, so that the filter can hide them.
 */
import { useQueryClient } from '@tanstack/react-query'
import { CircleAlert } from 'lucide-react'
import { useCallback, useDeferredValue, useEffect, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { TemplateTab } from '@/core/enums'
import { onPageReturn } from '@/core/page-return'
import { useAppStore } from '@/core/store'
import {
  AlertBanner,
  Button,
  ConfirmDialog,
  onDemand,
  SearchField,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '@/core/ui'
import type { TemplateListEntry } from '@/features/recording/engine'
import { CARD_GRID, TemplatesPageSkeleton } from '../skeletons'
import { useAllTemplates } from '../use-all-templates'
import { AiTemplateDialog } from './ai-template-dialog'
import { confirmDeleteTemplate } from './library-actions'
import { EDIT_ROUTE } from './routes'
import { TemplateCard, type CardActions } from './template-card'
import { openTemplate } from './template-draft'
import { TemplateDraftNotices } from './template-draft-notices'
import { TemplatePageHeader } from './template-page-header'
import { useLibraryStatus } from './use-library-status'

const TemplateInfoDialog = onDemand(async () => (await import('./template-info-dialog')).TemplateInfoDialog)

export function TemplatesPage() {
  const [params] = useSearchParams()
  // The address only picks the first tab: it is read on mount, and later clicks change the state
  // but not the address. Anything other than the directory's value falls back to the library.
  const [tab, setTab] = useState<string>(
    params.get('tab') === TemplateTab.TEMPLATE_DIRECTORY
      ? TemplateTab.TEMPLATE_DIRECTORY
      : TemplateTab.MY_LIBRARY,
  )
  const [search, setSearch] = useState('')
  const [isAiOpen, setIsAiOpen] = useState(false)
  const { data: templates, loading, error, refetch } = useAllTemplates()
  // Another computer may have changed them
  useEffect(() => {
    // A request already under way is kept instead of being cancelled and started afresh, which
    // matters on mount, when the query may just have begun its own.
    const readAgain = () => void refetch({ cancelRefetch: false })
    readAgain()
    return onPageReturn(readAgain)
  }, [refetch])
  const library = useLibraryStatus()
  const { actions, dialogs, beingDeleted } = useCardActions()

  // The keystroke is painted first; mounting cards that come back into the results can follow.
  const wanted = useDeferredValue(search).toLowerCase()
  // A search of nothing but spaces keeps every title. Any other search leaves out templates
  // without a title, since undefined is not a match.
  const shown = templates.filter(
    ({ id, title }) =>
      !beingDeleted.includes(id) &&
      (tab !== TemplateTab.MY_LIBRARY || library.ids.has(id)) &&
      (!wanted.trim() || title?.toLowerCase().includes(wanted)),
  )
  const failure = error ?? (library.failed ? 'Failed to fetch your template library' : null)
  const retry = () => void Promise.all([refetch(), library.retry()])

  // This return has to stay below the hooks, which must run in the same order on every render.
  if (loading || library.loading) return <TemplatesPageSkeleton />
  return (
    <div className="@container">
      <TemplatePageHeader mode="default" onAiGenerate={() => setIsAiOpen(true)} />
      <TemplateDraftNotices />
      <Tabs value={tab} onValueChange={setTab} className="p-5">
        <div className="mb-4 flex flex-wrap items-end justify-between gap-3">
          <TabsList>
            <TabsTrigger value={TemplateTab.MY_LIBRARY}>Active</TabsTrigger>
            <TabsTrigger value={TemplateTab.TEMPLATE_DIRECTORY}>All templates</TabsTrigger>
          </TabsList>
          <SearchField placeholder="Search templates" value={search} onChange={setSearch} className="w-64" />
        </div>
        <TabsContent value={tab} tabIndex={-1} className="space-y-3 outline-none">
          {failure && (
            <AlertBanner
              type="error"
              message={failure}
              ActionComponent={
                <Button variant="outline" size="sm" onClick={retry}>
                  Try again
                </Button>
              }
            />
          )}
          {!failure && !shown.length && (
            <AlertBanner
              type="warning"
              Icon={<CircleAlert className="size-4" />}
              message="No templates found"
            />
          )}
          <CardGrid templates={shown} libraryIds={library.ids} actions={actions} />
        </TabsContent>
      </Tabs>
      {dialogs}
      <AiTemplateDialog open={isAiOpen} onOpenChange={setIsAiOpen} />
    </div>
  )
}

const CARDS_PER_BATCH = 18

/** Renders more cards as the doctor scrolls, so that searching hundreds of templates stays quick. */
function CardGrid({
  templates,
  libraryIds,
  actions,
}: {
  templates: TemplateListEntry[]
  libraryIds: ReadonlySet<string>
  actions: CardActions
}) {
  // Grows by one batch at a time and never shrinks while the grid is mounted. With 40 templates it
  // goes 18, 36, 54, and the slice simply ends at 40.
  const [count, setCount] = useState(CARDS_PER_BATCH)
  // The empty dependency list keeps this ref the same across renders, so React does not detach and
  // observe again each time. The marker's key is the count, so each batch brings a new marker and
  // a new observer. That one reports its first state at once, so batches keep coming while the
  // marker is still in view.
  const watchEnd = useCallback((end: HTMLElement | null) => {
    const observer = new IntersectionObserver((entries) => {
      if (entries.some((entry) => entry.isIntersecting)) setCount((shown) => shown + CARDS_PER_BATCH)
    })
    if (end) observer.observe(end)
    return () => observer.disconnect()
  }, [])
  return (
    <div className="relative">
      <ul className={CARD_GRID}>
        {templates.slice(0, count).map((template, index) => (
          <TemplateCard
            key={template.id || index}
            template={template}
            isActive={libraryIds.has(template.id)}
            actions={actions}
          />
        ))}
      </ul>
      {templates.length > count && (
        <div key={count} ref={watchEnd} className="pointer-events-none absolute bottom-0 h-96 w-px" />
      )}
    </div>
  )
}

/** The cards share one preview and one delete confirmation. */
function useCardActions() {
  const navigate = useNavigate()
  const queries = useQueryClient()
  const [isPreviewOpen, setIsPreviewOpen] = useState(false)
  const [toDelete, setToDelete] = useState<TemplateListEntry | null>(null)
  const [beingDeleted, setBeingDeleted] = useState<string[]>([])

  /** Hides the card at once: if it went later, the cards after it would move while the doctor goes for one of them. */
  async function deleteTemplate(template: TemplateListEntry): Promise<void> {
    // Several deletions can overlap, so each adds and removes just its own id, working from the
    // latest list.
    setBeingDeleted((ids) => [...ids, template.id])
    await confirmDeleteTemplate(template, queries)
    // If the template is still in the list by now, its card comes back.
    setBeingDeleted((ids) => ids.filter((id) => id !== template.id))
  }

  // Held in state without a setter, so the cards get the same object on every render.
  const [actions] = useState<CardActions>({
    onPreview(template) {
      // The preview gets no template as a prop, so the store is filled before it opens.
      useAppStore.getState().setTemplateData(template)
      setIsPreviewOpen(true)
    },
    onEdit(template) {
      // A default template is opened as a copy, "Referral" becoming "Referral - copy". It keeps
      // its default flag, which makes useSaveTemplate create a new template instead of updating
      // this one.
      openTemplate('edit', template.default ? { ...template, title: `${template.title} - copy` } : template)
      void navigate(EDIT_ROUTE)
    },
    onDelete: setToDelete,
  })

  const dialogs = (
    <>
      {isPreviewOpen && <TemplateInfoDialog open onOpenChange={setIsPreviewOpen} />}
      <ConfirmDialog
        title="Delete Template"
        subject={toDelete?.title}
        description="Are you sure you want to delete this template?"
        confirmText="Delete"
        variant="destructive"
        open={toDelete !== null}
        onOpenChange={() => setToDelete(null)}
        onConfirm={() => void (toDelete && deleteTemplate(toDelete))}
      />
    </>
  )
  return { actions, dialogs, beingDeleted }
}
