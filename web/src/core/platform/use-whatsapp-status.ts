import { useEffect, useState } from 'react'
import type { WhatsAppStatus } from '@bridge/contract.ts'
import { useWhatsApp } from './react'

/** Follows the link to the doctor's phone. "disconnected" until the status `isKnown`, and without a host. */
export function useWhatsAppStatus() {
  const whatsApp = useWhatsApp()
  const [link, setLink] = useState<{ status: WhatsAppStatus; phoneNumber?: string }>({
    status: 'disconnected',
  })
  const [isKnown, setIsKnown] = useState(false)

  useEffect(() => {
    if (!whatsApp) return undefined
    // Only the host's answer has the phone number. It is dropped if the status changed meanwhile.
    let latest = 0
    const read = () => {
      const own = ++latest
      void whatsApp
        .getStatus()
        .then(
          (answer) => own === latest && setLink(answer),
          () => {},
        )
        .finally(() => setIsKnown(true))
    }
    read()
    return whatsApp.onStatusChange((status) => {
      setLink({ status })
      read()
    })
  }, [whatsApp])

  return { ...link, isKnown }
}
