import { useEffect } from 'react'
import { useAppStore } from '../store'

declare global {
  interface Window {
    /** The support chat's command queue, present when the page has loaded the chat. */
    $crisp?: unknown[]
  }
}

/** Tells the support chat who is writing. */
export function SupportChatIdentity() {
  const user = useAppStore((state) => state.loggedInUserDetails)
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
