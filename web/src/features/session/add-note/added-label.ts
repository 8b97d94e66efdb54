const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'June', 'July', 'Aug', 'Sept', 'Oct', 'Nov', 'Dec']

const twoDigits = (number: number) => String(number % 100).padStart(2, '0')

/** "Added 05 Sept 26"; empty when the time is missing or invalid. */
export function addedLabel(addedAt: string | number | undefined): string {
  const date = new Date(addedAt || NaN)
  if (Number.isNaN(date.getTime())) return ''
  return `Added ${twoDigits(date.getDate())} ${MONTHS[date.getMonth()]} ${twoDigits(date.getFullYear())}`
}
