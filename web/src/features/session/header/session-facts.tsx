import { CircleAlert, Info, Pencil } from 'lucide-react'
import { Fragment } from 'react'
import { useAppStore, useSession } from '@/core/store'
import { Button, cn, dayLabel, formatDateTime, TooltipContent, TooltipRoot, TooltipTrigger } from '@/core/ui'
import { effectiveOutputTemplates } from '@/features/note'
import { describeSessionError } from '@/features/recording/ui'

/** How the session is recorded: languages, notes, model and mode. */
export function SessionSettings({
  sessionId,
  onEdit,
}: {
  sessionId: string
  onEdit?: (() => void) | undefined
}) {
  const config = useSession(sessionId, (session) => session?.session_config)
  const userStatus = useSession(sessionId, (session) => session?.user_status)
  const templateNames = useAppStore((state) => state.templateNameById)
  const preferred = useAppStore((state) => state.userLevelPreferences.output_format_template)
  if (!config) return null

  const nameOf = ({ id, name }: { id: string; name: string }) => templateNames[id] || name
  const templates = config.output_format_template.map(nameOf).filter(Boolean)
  const settings = [
    config.input_languages.map(({ name }) => name).join(', '),
    templates.join(', '),
    config.model_type,
    config.consultation_mode,
  ].filter(Boolean)
  const [fallback] = effectiveOutputTemplates([], preferred)
  const showsFallback = !config.output_format_template.length && userStatus === 'init' && fallback
  return (
    <div className="flex flex-wrap items-center gap-x-1.5 text-xs leading-5 text-ink-soft">
      {settings.map((setting, index) => (
        <Fragment key={setting}>
          {index > 0 && <span aria-hidden>·</span>}
          <span className="whitespace-nowrap capitalize">{setting}</span>
        </Fragment>
      ))}
      {onEdit && (
        <Button variant="link" size="sm" className="ml-1 gap-1" onClick={onEdit}>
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
  const label = completionLabel(useSession(sessionId, (session) => session?.created_at ?? ''))
  return label && <span className="text-ink-soft">Session complete · {label}</span>
}

/** "Yesterday, 9:40 PM", or "05 Mar, 9:40 PM"; empty when the time can't be read. */
export function completionLabel(createdAt: string): string {
  const { date, time } = formatDateTime(createdAt)
  const [day = '', month = ''] = date.split(' ')
  return time && `${dayLabel(date) ?? `${day.padStart(2, '0')} ${month}`}, ${time}`
}

export function SessionFailure({ sessionId }: { sessionId: string }) {
  const error = useSession(sessionId, (session) => session?.error)
  if (!error) return null
  const { title, description } = describeSessionError(error)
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
