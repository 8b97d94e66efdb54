/*
 * Checks that chats of different sessions share one size budget, and that a sign-out ends writing
 * through a storage made before it.
 */
import { beforeEach, expect, it } from 'vitest'
import { clearLocalUserData } from '@/core/request'
import { sessionScopedStorage } from './session-scoped-storage'

beforeEach(() => sessionStorage.clear())

function save(sessionId: string, characters: number) {
  sessionScopedStorage(sessionId).setItem('chat', 'x'.repeat(characters))
}
const kept = (...ids: string[]) => ids.filter((id) => sessionStorage.getItem(`chat:${id}`) !== null)

it('evicts the least recently written chats to stay under a million characters', () => {
  // Writing "a" again moves it behind "b", so the 1,200,000 characters after "c" push out "b"
  // alone.
  for (const id of ['a', 'b', 'a', 'c']) save(id, 400_000)
  expect(kept('a', 'b', 'c')).toEqual(['a', 'c'])
  save('c', 1_000_001)
  expect(kept('a', 'b', 'c')).toEqual(['a'])
})

it('writes nothing back after the doctor has signed out', async () => {
  const storage = sessionScopedStorage('a')
  await clearLocalUserData()
  storage.setItem('chat', 'what the patient said')
  expect(kept('a')).toEqual([])
})
