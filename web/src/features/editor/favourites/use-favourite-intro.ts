import { useEffect, useState } from 'react'
import { getStorage } from '@/core/platform'

const USED_KEY = 'favourite_notes_used'
const FIRST_SEEN_KEY = 'favourite_notes_new_chip_seen_at'
const ATTEMPTS_KEY = 'favourite_notes_tutorial_attempts'
const CHIP_WINDOW_MS = 10 * 24 * 60 * 60 * 1000
const MAX_TUTORIALS = 2

const read = (key: string) => getStorage().local.get(key)
const write = (key: string, value: string) => getStorage().local.set(key, value)

function isWithinChipWindow(): boolean {
  const firstSeen = read(FIRST_SEEN_KEY)
  return !firstSeen || Date.now() - Date.parse(firstSeen) < CHIP_WINDOW_MS
}

/** The "New" chip and the tutorial, which introduce favourites until the doctor has one. */
export function useFavouriteIntro(hasFavourites: boolean) {
  const [withinWindow] = useState(isWithinChipWindow)
  const [wasUsed, setWasUsed] = useState(() => read(USED_KEY) === 'true')
  const used = wasUsed || hasFavourites
  useEffect(() => {
    if (!read(FIRST_SEEN_KEY)) write(FIRST_SEEN_KEY, new Date().toISOString())
  }, [])

  return {
    showChip: withinWindow && !used,
    /** Whether this opening of the dialog starts with the tutorial. The stars of all open notes share the count. */
    takeTutorial: (): boolean => {
      const attempts = Number(read(ATTEMPTS_KEY)) || 0
      if (used || attempts >= MAX_TUTORIALS) return false
      write(ATTEMPTS_KEY, String(attempts + 1))
      return true
    },
    markUsed: (): void => {
      write(USED_KEY, 'true')
      setWasUsed(true)
    },
  }
}
