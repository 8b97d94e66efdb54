/*
 * Shows what is known of a session beside its patient: how it is set up, when it was completed,
 * that it dates from an earlier day, and why it failed. The components take a session id and read
 * their own part of the store through useSession, so they follow changes there without further
 * props. SessionCompletion and EarlierDay both word their time with completionLabel, and
 * EarlierDay stays silent in the output phase. A component with nothing to say renders nothing.
 */
import { CircleAlert, Info, Pencil } from 'lucide-react'
import { parseServiceTime } from '@common/service-time.ts'
import { mayRecordElsewhere, useAppStore, useSession } from '@/core/store'
import { Button, cn, dayLabel, formatDateTime, TooltipContent, TooltipRoot, TooltipTrigger } from '@/core/ui'
import { effectiveOutputTemplates } from '@/features/note'
import { useToday } from '@/features/queue'
import { describeSessionError } from '@/features/recording/ui'

/** How the session is recorded: languages, notes, model and mode. */
export function SessionSettings({
  sessionId,
  onEdit,
}: {
  sessionId: string
  onEdit?: (() => void) | undefined
}) {
  // These hooks stay above the early return: React needs the same hooks in the same order on each
  // render, also while there is no config.
  const config = useSession(sessionId, (session) => session?.session_config)
  const userStatus = useSession(sessionId, (session) => session?.user_status)
  const templateNames = useAppStore((state) => state.templateNameById)
  const preferred = useAppStore((state) => state.userLevelPreferences.output_format_template)
  if (!config) return null

  // A name in the store wins over the one kept in the session's config. A template with neither is
  // filtered out, so it leaves no stray comma.
  const nameOf = ({ id, name }: { id: string; name: string }) => templateNames[id] || name
  const templates = config.output_format_template.map(nameOf).filter(Boolean)
  const settings = [
    config.input_languages.map(({ name }) => name).join(', '),
    templates.join(', '),
    config.model_type,
    config.consultation_mode,
  ].filter(Boolean)
  const [fallback] = effectiveOutputTemplates([], preferred)
  // The fallback is named only while the session has no template of its own and its user status is
  // still "init".
  const showsFallback = !config.output_format_template.length && userStatus === 'init' && fallback
  return (
    // Every setting has a dot before it. The one that starts a line falls outside the box and is clipped.
    <div className="-ml-1 flex flex-wrap items-center gap-x-4 overflow-x-clip pl-1 text-xs leading-5 text-ink-soft">
      {settings.map((setting) => (
        <span key={setting} className="relative min-w-0 capitalize">
          <span aria-hidden className="absolute right-full w-4 text-center">
            ·
          </span>
          <span>{setting}</span>
        </span>
      ))}
      {onEdit && (
        <Button variant="link" size="sm" className="gap-1" onClick={onEdit}>
          <Pencil className="size-3" />
          Edit
        </Button>
      )}
      {showsFallback && <p className="w-full">Output will be generated in {nameOf(fallback)}</p>}
    </div>
  )
}

/** "Session complete · Today, 3:05 PM" */
export function SessionCompletion({ sessionId }: { sessionId: string }) {
  // At midnight "Today" becomes "Yesterday"
  useToday()
  const label = completionLabel(useSession(sessionId, (session) => session?.created_at ?? ''))
  // While this holds, the words "Session complete" are left out and the time stands alone.
  const mayBeRecording = useSession(sessionId, mayRecordElsewhere)
  return (
    label && (
      <span className="text-ink-soft">
        {!mayBeRecording && <span className="@max-xl/header:sr-only">Session complete · </span>}
        {label}
      </span>
    )
  )
}

/** "Yesterday, 9:40 PM", or "05 Mar, 9:40 PM"; empty when the time can't be read. */
export function completionLabel(createdAt: string): string {
  // An empty time ends the function with an empty string. Without a day label, the first two words
  // of the date are used and the day is padded, so day 1 of March reads "01 Mar".
  const { date, time } = formatDateTime(createdAt)
  const [day = '', month = ''] = date.split(' ')
  return time && `${dayLabel(date) ?? `${day.padStart(2, '0')} ${month}`}, ${time}`
}

/** A visit that was prepared on an earlier day would look like the next patient's. */
export function EarlierDay({ sessionId }: { sessionId: string }) {
  const today = useToday()
  const createdAt = useSession(sessionId, (session) =>
    session?.phase === 'output' ? '' : (session?.created_at ?? ''),
  )
  // A time that can't be parsed counts as Infinity, which is not before today, so no warning is
  // shown for it.
  const isEarlier = (parseServiceTime(createdAt)?.getTime() ?? Infinity) < today
  return isEarlier && <p className="text-xs font-medium text-warning">{completionLabel(createdAt)}</p>
}

export function SessionFailure({ sessionId }: { sessionId: string }) {
  const error = useSession(sessionId, (session) => session?.error)
  if (!error) return null
  const { title, description } = describeSessionError(error)
  // Reaching the chunk limit gets the neutral info icon; other errors get the red alert.
  const isQuestion = error.code === 'chunk_limit_reached'
  const Icon = isQuestion ? Info : CircleAlert
  return (
    <TooltipRoot>
      <span className="inline-flex items-center gap-1.5 font-medium">
        <TooltipTrigger>
          <button type="button" aria-label={description} className="rounded-sm">
            <Icon className={cn('size-4', isQuestion ? 'text-ink-faint' : 'text-danger')} />
          </button>
        </TooltipTrigger>
        {title}
      </span>
      <TooltipContent sideOffset={6}>{description}</TooltipContent>
    </TooltipRoot>
  )
}
