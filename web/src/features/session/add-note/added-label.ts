import { localDayLabel } from '@common/local-day.ts'

/** "Added 05 Sept 26"; empty when the time is missing or invalid. */
export function addedLabel(addedAt: string | number | undefined): string {
  const date = new Date(addedAt || NaN)
  if (Number.isNaN(date.getTime())) return ''
  return `Added ${localDayLabel(date)}`
}
