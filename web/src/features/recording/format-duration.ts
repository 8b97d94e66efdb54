/** "05:07", or "01:02:05" from one hour up. */
export function formatDuration(seconds: number): string {
  // Rounded before it is split, so 59.6 gives "01:00" and not "00:60".
  const whole = Math.round(seconds)
  const parts = [Math.floor(whole / 60) % 60, whole % 60]
  const hours = Math.floor(whole / 3600)
  return (hours ? [hours, ...parts] : parts).map((part) => String(part).padStart(2, '0')).join(':')
}
