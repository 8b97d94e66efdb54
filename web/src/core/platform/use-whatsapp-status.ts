import { useEffect, useState } from 'react'
import type { WhatsAppStatus } from '@bridge/contract.ts'
import { useWhatsApp } from './react'

/** Tracks the connection to the doctor's phone. The status is "disconnected" until `isKnown`, and without a host. */
export function useWhatsAppStatus() {
  const whatsApp = useWhatsApp()
  const [link, setLink] = useState<{ status: WhatsAppStatus; phoneNumber?: string }>({
    status: 'disconnected',
  })
  const [isKnown, setIsKnown] = useState(false)

  useEffect(() => {
    if (!whatsApp) return undefined
    // Only the status query returns the phone number. Its result is dropped if the status changed meanwhile.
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
