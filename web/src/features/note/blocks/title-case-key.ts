/** "next_review" becomes "Next Review". */
export function titleCaseKey(key: string): string {
  // Leading or repeated separators leave empty parts, which `filter` drops.
  return key
    .split(/[_\s]+/)
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ')
}
