/*
 * Sets up react-day-picker with the app's styles, its own arrows and navigation buttons, and
 * shorter day labels. Props that a caller passes are applied over these defaults, down to single
 * class names, components and labels.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { DayPicker, labelDayButton, type DayPickerProps, type Labels } from 'react-day-picker'
import type { ComponentProps } from 'react'
import { cn } from './cn'

/**
 * The day picker marks an arrow that leads nowhere with `aria-disabled` and not with `disabled`,
 * so the fading has to look for that.
 */
const navButton =
  'grid size-8 place-items-center rounded-md text-ink-soft hover:bg-hover hover:text-ink aria-disabled:opacity-40'

function Chevron({ orientation }: { orientation?: string }) {
  return orientation === 'left' ? <ChevronLeft className="size-4" /> : <ChevronRight className="size-4" />
}

/**
 * Defined outside the calendar so that it stays the same component between renders. Otherwise
 * React would replace the button each time, and it would lose the focus.
 */
const NavButton = (props: ComponentProps<'button'>) => <button type="button" data-repeats {...props} />

/** "29", not "29th": voice control finds a button by the text that it shows. */
const dayName: Labels['labelDayButton'] = (...day) =>
  labelDayButton(...day).replace(/(?<=\d)(st|nd|rd|th)\b/, '')

/** A month calendar. Accepts all of the day picker's props (mode, selected, onSelect, ...). */
export function DatePickerCalendar({
  showOutsideDays = true,
  className,
  classNames,
  components,
  labels,
  ...props
}: DayPickerProps) {
  // `fixedWeeks` fills each month up to six weeks. The day picker puts the state of a day on its
  // cell as data attributes, and the button inside reads them through the cell's `group` class. An
  // entry in `classNames` replaces the one here and is not merged with it.
  return (
    <DayPicker
      showOutsideDays={showOutsideDays}
      fixedWeeks
      className={cn('w-fit select-none', className)}
      classNames={{
        months: 'relative flex gap-6',
        month: 'flex flex-col gap-2',
        month_caption: 'flex h-8 items-center justify-center font-medium',
        nav: 'absolute inset-x-0 top-0 flex justify-between',
        button_previous: navButton,
        button_next: navButton,
        month_grid: 'border-collapse',
        weekday: 'size-8 text-xs font-normal text-ink-faint',
        day: 'group size-8 p-0 text-center',
        day_button: cn(
          'grid size-8 place-items-center rounded-md tabular-nums hover:bg-hover disabled:pointer-events-none',
          'group-data-today:font-semibold group-data-today:text-primary group-data-today:inset-ring group-data-today:inset-ring-primary',
          'group-data-outside:text-ink-faint group-data-outside:font-light',
          'group-data-disabled:text-ink-faint group-data-disabled:line-through',
          // The text colour for today would be invisible on the selected background.
          'group-data-selected:bg-primary! group-data-selected:text-primary-foreground!',
        ),
        hidden: 'invisible',
        ...classNames,
      }}
      components={{ Chevron, PreviousMonthButton: NavButton, NextMonthButton: NavButton, ...components }}
      labels={{ labelDayButton: dayName, ...labels }}
      {...props}
    />
  )
}
