/*
 * Draws one template as a list item: its kind, title, a short excerpt, a library switch and a
 * menu. Preview, edit and delete are handed to the parent through `actions`, while the switch
 * changes the library directly through `toggleLibraryMembership`. The card keeps no state of its
 * own, so what it shows follows from its props.
 */
import { EllipsisVertical, Maximize2, Pencil, Trash2 } from 'lucide-react'
import { memo, useId } from 'react'
import {
  Badge,
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Switch,
} from '@/core/ui'
import type { TemplateListEntry } from '@/features/recording/engine'
import { toggleLibraryMembership } from './library-actions'

/**
 * Each callback gets the whole list entry, so one set of callbacks can serve all cards of a list.
 */
export type CardActions = Record<'onPreview' | 'onEdit' | 'onDelete', (template: TemplateListEntry) => void>

/** More than fits in three lines. The browser would lay out all of a long text before clamping it. */
const EXCERPT_LENGTH = 400

/** The start of the instructions as running text, without heading and list marks. */
const excerptOf = (instructions: string) =>
  instructions
    .slice(0, EXCERPT_LENGTH)
    .split('\n')
    .map((line) => line.replace(/^\s*(#+|[-*>])\s|\*\*/g, '').trim())
    .filter(Boolean)
    .join(' · ')

export const TemplateCard = memo(function TemplateCard({
  template,
  isActive,
  actions,
}: {
  /**
   * `memo` compares props by identity. An entry that is changed in place, instead of being
   * replaced, would leave the card as it was.
   */
  template: TemplateListEntry
  /**
   * Whether the template is in the library. The switch is controlled by this value, so a click
   * moves it only when the parent passes a new one, and a refused removal leaves it on.
   */
  isActive: boolean
  /**
   * Pass the same object on each render: a new one would make every card render again.
   */
  actions: CardActions
}) {
  // Ties the label to its switch with an id that stays unique among the many cards on a page.
  const switchId = useId()
  // `desc` may be absent, in which case the excerpt is empty.
  const { title, desc } = template
  return (
    <li
      aria-label={title}
      className="flex h-44 flex-col rounded-lg border bg-surface px-4 py-2.5 shadow-card"
    >
      <div className="flex items-center justify-between">
        <Badge tone={template.default ? 'neutral' : 'primary'}>
          {template.default ? 'Default' : 'Custom'}
        </Badge>
        <Button
          variant="quiet"
          size="icon-sm"
          className="-mr-2"
          aria-label={`Preview ${title}`}
          onClick={() => actions.onPreview(template)}
        >
          <Maximize2 className="size-3.5" />
        </Button>
      </div>
      <h2 title={title} className="mt-1 truncate font-semibold">
        {title}
      </h2>
      <p className="mt-0.5 line-clamp-3 text-ink-soft">{excerptOf(desc ?? '')}</p>
      <div className="mt-auto flex items-center gap-2">
        <Switch id={switchId} checked={isActive} onClick={() => void toggleLibraryMembership(template)} />
        <label htmlFor={switchId} className="mr-auto">
          {isActive ? 'Active' : 'Inactive'}
        </label>
        <DropdownMenu modal={false}>
          <DropdownMenuTrigger asChild>
            <Button variant="quiet" size="icon-sm" className="-mr-2" aria-label={`Actions for ${title}`}>
              <EllipsisVertical />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end" className="min-w-32">
            <DropdownMenuItem onSelect={() => actions.onEdit(template)}>
              <Pencil />
              Edit
            </DropdownMenuItem>
            {!template.default && (
              <DropdownMenuItem variant="destructive" onSelect={() => actions.onDelete(template)}>
                <Trash2 />
                Delete
              </DropdownMenuItem>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      </div>
    </li>
  )
})
