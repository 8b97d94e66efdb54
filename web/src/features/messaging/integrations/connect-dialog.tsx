/*
 * Links the account in two steps inside one dialog that stays open while mounted: instructions
 * first, then a QR code. Pressing Enable swaps in the second step, which listens to the platform
 * adapter for codes and status changes, and then asks it to connect. What the doctor sees follows
 * from two pieces of state, the latest code and whether the link is up. Once connected, a short
 * timer hands control back through `onClose`, and the parent unmounts the dialog.
 */
import { CircleCheck } from 'lucide-react'
import { QRCodeSVG } from 'qrcode.react'
import { useEffect, useState } from 'react'
import { useWhatsApp, type WhatsAppAdapter } from '@/core/platform'
import { Button, Dialog, DialogContent, Spinner, useTimeout, WhatsAppIcon } from '@/core/ui'
import { ConnectInstructions } from './connect-instructions'

/**
 * Leaves the success message on screen long enough to be read before the dialog closes itself.
 */
const CONNECTED_SHOWN_MS = 1500

/** Links the doctor's WhatsApp account to this computer. Mount it to open it. */
export function WhatsAppConnectDialog({ onClose }: { onClose: () => void }) {
  // May be missing, in which case the instructions stay on screen even after Enable is pressed.
  const whatsApp = useWhatsApp()
  const [step, setStep] = useState<'instructions' | 'qr'>('instructions')
  return (
    <Dialog open onOpenChange={onClose}>
      {step === 'qr' && whatsApp ? (
        <QrStep whatsApp={whatsApp} onClose={onClose} />
      ) : (
        <DialogContent
          title={
            <span className="flex items-center gap-2">
              <span className="rounded-md bg-[#25D366] p-1 text-[white]">
                <WhatsAppIcon />
              </span>
              Connect WhatsApp
            </span>
          }
          description="Send a prescription or clinical note to your patient"
          // The first control is the terms' toggle at the very end, and focusing it would scroll past everything.
          onOpenAutoFocus={(event) => {
            // The dialog's own container takes the focus instead, so the text starts at the top
            // and the keyboard still works inside the dialog.
            event.preventDefault()
            ;(event.target as HTMLElement).focus()
          }}
          footer={
            <>
              <p className="mr-auto self-center text-xs text-ink-soft">
                By clicking Enable, you agree to the applicable disclaimer and terms.
              </p>
              <Button variant="outline" onClick={onClose}>
                Not now
              </Button>
              <Button onClick={() => setStep('qr')}>Enable</Button>
            </>
          }
        >
          <ConnectInstructions />
        </DialogContent>
      )}
    </Dialog>
  )
}

/**
 * Mounted only after Enable, so no connection is started while the doctor is still reading the
 * terms.
 */
function QrStep({ whatsApp, onClose }: { whatsApp: WhatsAppAdapter; onClose: () => void }) {
  const [code, setCode] = useState('')
  const [isConnected, setIsConnected] = useState(false)

  useEffect(() => {
    // Both listeners are in place before `connect` runs, or a code or status reported early could
    // be missed.
    const stops = [
      whatsApp.onQrCode(setCode),
      whatsApp.onStatusChange((status) => status === 'connected' && setIsConnected(true)),
    ]
    whatsApp.connect().catch((error: unknown) => console.error('WhatsApp could not connect:', error))
    // Removes the listeners but doesn't disconnect: the link has to outlive the dialog that made
    // it.
    return () => stops.forEach((stop) => stop())
  }, [whatsApp])

  useTimeout(isConnected, CONNECTED_SHOWN_MS, onClose)

  // The connected state is tested before the code, so the success message replaces a code that is
  // still held in state.
  return (
    <DialogContent
      size="sm"
      title="Scan QR Code"
      description="Scan this QR code from your mobile WhatsApp app to connect."
      footer={
        !isConnected && (
          <Button variant="outline" onClick={onClose}>
            Cancel
          </Button>
        )
      }
    >
      <output className="flex h-72 flex-col items-center justify-center gap-3">
        {isConnected ? (
          <>
            <CircleCheck aria-hidden className="size-16 text-success" />
            <span className="text-base font-medium">Successfully connected!</span>
          </>
        ) : code ? (
          <span className="rounded-lg border bg-[white] p-3.5">
            <QRCodeSVG value={code} size={256} title="WhatsApp QR code" />
          </span>
        ) : (
          <>
            <Spinner className="size-6 text-ink-soft" />
            <span className="text-ink-soft">Generating QR code...</span>
          </>
        )}
      </output>
    </DialogContent>
  )
}
