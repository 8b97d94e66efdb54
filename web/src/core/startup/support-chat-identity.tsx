/*
 * Starts the support chat on mount, then queues the user's name and id for it whenever the user in
 * the store changes.
 */
import { useEffect } from 'react'
import { useAppStore } from '../store'
import { loadSupportChat } from './support-chat'

/** Loads the support chat and identifies the user to it. */
export function SupportChatIdentity() {
  const user = useAppStore((state) => state.loggedInUserDetails)
  // Must stay above the next effect, which needs the queue that this one creates.
  useEffect(loadSupportChat, [])
  useEffect(() => {
    if (!user || !window.$crisp) return
    const nickname = [user.s, user.fn, user.mn, user.ln].filter(Boolean).join(' ').trim()
    if (nickname) window.$crisp.push(['set', 'user:nickname', [nickname]])
    if (user.uuid) {
      const data = [
        ['user_id', user.uuid],
        ['client', 'Nalvoscribe-Website'],
      ]
      window.$crisp.push(['set', 'session:data', [data]])
    }
  }, [user])
  return null
}
