/*
 * Lets the doctor look through the remembered lines in a modal with two tabs. The body, and with
 * it the list query, is mounted only while the feature flag is on. One query serves both tabs, so
 * while it loads or after it failed the same placeholder stands in for either panel; otherwise
 * each panel gets its half of the grouped lines.
 */
import { useEffect } from 'react'
import { useAiMemoryEnabled } from '@/core/startup'
import { telemetry } from '@/core/telemetry'
import {
  Button,
  Dialog,
  DialogContent,
  Notice,
  Skeleton,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '@/core/ui'
import type { MemoryApiError } from './memory-api'
import { ProfileMemoryPanel, TemplateMemoryPanel } from './memory-panels'
import { memoryErrorText } from './memory-rules'
import { useMemoryLines } from './use-memory-lines'

export function MemoryDialog({
  open,
  onOpenChange,
}: {
  open: boolean
  onOpenChange: (open: boolean) => void
}) {
  const isEnabled = useAiMemoryEnabled()
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        title="Memory"
        description={
          isEnabled && 'What Scribe has learned about how you write. Edit or remove anything that is wrong.'
        }
        style={{ height: 'calc(100dvh - 10rem)' }}
        // Escape in a line's editor cancels that edit only.
        onEscapeKeyDown={(event) => event.target instanceof HTMLTextAreaElement && event.preventDefault()}
      >
        {isEnabled && <MemoryTabs />}
      </DialogContent>
    </Dialog>
  )
}

function MemoryTabs() {
  const { grouped, isLoading, error, refetch } = useMemoryLines()
  // The empty dependency list ties this to the mounting of the tabs, not to a tab change. The
  // category is fixed because the profile tab is the one shown first.
  useEffect(() => telemetry.log({ name: 'memory_panel_opened', properties: { category: 'profile' } }), [])
  // Loading wins over an error. With neither, this is null and the `??` below falls through to the
  // panels. An error takes the place of the panels even when lines from an earlier read are
  // cached.
  const placeholder = isLoading ? (
    <MemorySkeleton />
  ) : (
    error && <MemoryErrorView error={error} onRetry={() => void refetch()} />
  )
  return (
    <Tabs defaultValue="profile">
      <TabsList className="mb-4">
        <TabsTrigger value="profile">Profile</TabsTrigger>
        <TabsTrigger value="template">Templates</TabsTrigger>
      </TabsList>
      <TabsContent value="profile">
        {placeholder ?? <ProfileMemoryPanel lines={grouped.profile} />}
      </TabsContent>
      <TabsContent value="template">
        {placeholder ?? <TemplateMemoryPanel groups={grouped.template} />}
      </TabsContent>
    </Tabs>
  )
}

function MemoryErrorView({ error, onRetry }: { error: MemoryApiError; onRetry: () => void }) {
  // Asking again cannot change these two answers, so they get a neutral tone and no Retry button.
  // Any other code, such as 'overloaded', keeps the button.
  const isFinal = error.code === 'memory_disabled' || error.code === 'region_not_supported'
  return (
    <Notice
      tone={isFinal ? 'info' : 'danger'}
      title={memoryErrorText(error, 'profile')}
      action={
        !isFinal && (
          <Button variant="outline" size="sm" onClick={onRetry}>
            Retry
          </Button>
        )
      }
    />
  )
}

const MemorySkeleton = () => (
  <output aria-label="Loading memories" className="block space-y-3">
    <div className="flex justify-between">
      <Skeleton className="h-5 w-24" />
      <Skeleton className="h-5 w-12" />
    </div>
    <Skeleton className="h-14" />
    <Skeleton className="h-14" />
    <Skeleton className="h-14" />
  </output>
)
