/*
 * Turns a session's numeric audio rating into a coloured badge whose tooltip gives advice.
 * `gradeOf` maps the rating to an entry of `GRADES`, and the component only displays that entry,
 * so new wording or thresholds belong in the table.
 */
import { useSession } from '@/core/store'
import { cn, TooltipContent, TooltipRoot, TooltipTrigger } from '@/core/ui'

const TIPS = [
  'Try speaking louder or moving closer to the microphone.',
  'Reduce background noise or echo in your surroundings.',
  'Use a good quality microphone.',
  'Try to maintain a consistent distance from the microphone.',
]

/**
 * Ordered from the highest `from` to the lowest, because `gradeOf` takes the first entry that the
 * score reaches. With 0 first, every valid score would be poor.
 */
const GRADES = [
  {
    from: 8,
    label: 'Good audio quality',
    dot: 'bg-success',
    header:
      'Audio quality is good. Please continue using your current setup to ensure consistent, high quality output.',
    tips: [],
  },
  {
    from: 6,
    label: 'Average audio quality',
    dot: 'bg-warning',
    header: 'Audio quality is fine but can be improved for better results:',
    tips: TIPS,
  },
  {
    from: 0,
    label: 'Poor audio quality',
    dot: 'bg-danger',
    header: 'Tips to Improve Audio Quality:',
    tips: TIPS,
  },
]

/** The rating is from 0 to 1, as a number or a numeric string. */
export function gradeOf(quality: string | number | undefined) {
  if (!quality) return undefined
  // Scales the rating to the table's 0 to 10: 0.75 becomes 7.5, which misses 8 and reaches 6, so
  // it is average.
  const score = 10 * Number(quality)
  // Text that is not a number gives NaN, which fails this comparison, so it yields no grade, like
  // a rating above 1. A negative one matches no entry.
  return score <= 10 ? GRADES.find(({ from }) => score >= from) : undefined
}

/** The service's rating of the audio, with tips. Renders nothing without a rating. */
export function AudioQualityBadge({ sessionId }: { sessionId: string }) {
  const grade = gradeOf(useSession(sessionId, (session) => session?.audio_matrix?.quality))
  if (!grade) return null
  return (
    <TooltipRoot>
      <TooltipTrigger>
        <button type="button" className="inline-flex items-center gap-1.5 rounded-sm text-ink-soft">
          <span aria-hidden className={cn('size-2 rounded-full', grade.dot)} />
          {grade.label}
        </button>
      </TooltipTrigger>
      <TooltipContent sideOffset={6} className="px-3 py-2">
        {grade.header}
        {grade.tips.length > 0 && (
          <ul className="mt-1 list-disc pl-4">
            {grade.tips.map((tip) => (
              <li key={tip}>{tip}</li>
            ))}
          </ul>
        )}
      </TooltipContent>
    </TooltipRoot>
  )
}
