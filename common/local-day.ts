/** "YYYY-MM-DD" of the local calendar. `toISOString` gives the UTC day, which is another one for part of each day. */
export function localDayText(date: Date): string {
  const pad = (value: number, length = 2) => String(value).padStart(length, '0')
  return `${pad(date.getFullYear(), 4)}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`
}
