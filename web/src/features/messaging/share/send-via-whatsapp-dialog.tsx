/*
 * Sends a note's PDF to the patient over WhatsApp from a small form. One hook works out the
 * recipient and holds the number back until the session and the directory have been refreshed; the
 * form lets the doctor change it. Submitting moves the dialog from editing to sending, and then to
 * sent or back to editing with a message. The send itself checks the limit, the connection and the
 * patient around the slow PDF export, because each of them can change while it runs.
 */
import { Check, Send } from 'lucide-react'
import { useEffect, useState, type ReactNode, type SubmitEvent } from 'react'
import { flushSync } from 'react-dom'
import { tellDoctor } from '@/core/messages'
import { getPlatform } from '@/core/platform'
import { keepPageDuring } from '@/core/request'
import { sessionOf, useAppStore, useSession } from '@/core/store'
import {
  Button,
  Dialog,
  DialogContent,
  Field,
  Notice,
  Spinner,
  toast,
  useTimeout,
  WhatsAppIcon,
} from '@/core/ui'
import { ChangedElsewhereError } from '@/features/note/documents'
import { exportDocumentPdf } from '@/features/note/print'
import { refreshPatientByOid, usePatientByOid } from '@/features/patient'
import {
  isValidPhone,
  PhoneField,
  splitPhone,
  toE164,
  toInternational,
  type PhoneFieldProps,
  type PhoneValue,
} from '@/features/patient/phone'
import { refreshSessionPatient } from '@/features/recording/engine'
import { buildPrescriptionCaption, formatVisitDate, type CaptionDetails } from '../caption'
import { isWhatsAppDailyLimitReached, sendAndCount, WHATSAPP_DAILY_LIMIT } from '../daily-counter'
import { withCountryCode } from '../patient-number'

export interface SharedNote {
  sessionId: string
  documentId: string
  /** The base of the PDF's file name. */
  name: string | undefined
  /** What the doctor should know before sending it. */
  notice?: ReactNode
  /** Called when its dialog closes. */
  onClose?: () => void
}

/**
 * The Send button sits in the dialog's footer, outside the form, and submits it through this id.
 */
const FORM_ID = 'whatsapp-send-form'
const PHONE_ID = 'whatsapp-phone'
const SENT_SHOWN_MS = 1500

const nameOf = ({ name }: SharedNote) => name || 'Prescription'

const focusNumber = () => document.getElementById(PHONE_ID)?.focus()

/**
 * Also serves as a signal: `send` compares the returned problem with this constant to allow the
 * next attempt, so `sendNote` must return it unaltered.
 */
const LACKS_IMAGE = 'A letterhead image could not be loaded. Press "Send" again to send the note without it.'

/**
 * Compared by `send` too, which then drops the number that was meant for the earlier patient.
 */
const OTHER_PATIENT =
  'The patient was changed on another computer. Check the name and the number, and try again.'

/** Resolves to an error message, or to null when the note was sent. */
async function sendNote(
  note: SharedNote,
  phoneNumber: string,
  details: CaptionDetails,
  mayLackImage: boolean,
): Promise<string | null> {
  const limitText = `Daily WhatsApp limit reached (${WHATSAPP_DAILY_LIMIT} prescriptions per day)`
  const { whatsapp } = getPlatform()
  if (!whatsapp) return 'Failed to send via WhatsApp'
  // Checked first so that no PDF is made when no slot is left.
  if (isWhatsAppDailyLimitReached()) return limitText
  // A function, because it must read the store anew after the export; `recipient` keeps the answer
  // from before it.
  const patientOid = () => sessionOf(note.sessionId)?.patient_details?.oid
  const recipient = patientOid()
  try {
    if ((await whatsapp.getStatus()).status !== 'connected') return 'WhatsApp is not connected'
    const pdf = await exportDocumentPdf(note.sessionId, note.documentId, nameOf(note))
    if (!pdf) return 'Failed to generate PDF'
    // The number is the earlier patient's, and the PDF the new one's
    if (patientOid() !== recipient) return OTHER_PATIENT
    // Stops the first attempt only. Once the doctor has seen the warning and pressed Send again,
    // the note goes out without the image.
    if (pdf.lacksImage && !mayLackImage) return LACKS_IMAGE
    // An automatic send may have taken the last slot meanwhile.
    if (isWhatsAppDailyLimitReached()) return limitText
    // Nothing is awaited between the last limit check and this call, which raises the in-flight
    // count at once. With 19 counted, this send makes it 20, and another one started meanwhile is
    // refused.
    const { success, error } = await sendAndCount(whatsapp, {
      phoneNumber,
      pdfBuffer: new Uint8Array(pdf.buffer),
      fileName: pdf.fileName,
      caption: buildPrescriptionCaption(details),
    })
    return success ? null : error || 'Failed to send via WhatsApp'
  } catch (error) {
    console.error('WhatsApp send failed:', error)
    // This error's own message is shown to the doctor; other errors get a general text, with the
    // details in the console.
    return error instanceof ChangedElsewhereError ? error.message : 'Failed to generate and send prescription'
  }
}

/**
 * The caption's details and the number to send to, which is empty until the patient's is known to be current. A number that
 * the doctor has sent to is offered for the rest of the visit, unless the patient or their number on file changes.
 */
function useRecipient(sessionId: string) {
  const patient = useSession(sessionId, (session) => session?.patient_details)
  const sessionCreatedAt = useSession(sessionId, (session) => session?.created_at)
  const isChanging = useSession(sessionId, (session) => session?.ui.is_patient_changing)
  const doctor = useAppStore((state) => state.loggedInUserDetails)
  const oid = patient?.oid
  const listed = usePatientByOid(oid)
  // Empty parts are dropped before joining, so a missing title or last name leaves no stray blank.
  const doctorName = [doctor?.s, doctor?.fn, doctor?.ln].filter(Boolean).join(' ')

  const [isPatientCurrent, setIsPatientCurrent] = useState(false)
  useEffect(() => void refreshSessionPatient(sessionId).then(() => setIsPatientCurrent(true)), [sessionId])

  // The number may have been corrected in the directory since the session was opened
  const [checkedOid, setCheckedOid] = useState('')
  // Remembers which patient was checked rather than a plain yes. When the patient changes, the old
  // id no longer matches, and the number is held back again at once.
  useEffect(() => {
    if (oid) void refreshPatientByOid(oid).then(() => setCheckedOid(oid))
  }, [oid])

  // The directory's number comes first: the session's copy may be outdated, and often lacks the country code.
  const number = withCountryCode(listed ?? patient ?? {})
  // A patient without an id can't be looked up and passes. One who is still not listed after the
  // check passes only with a country code: +919000000001 is offered, but a bare 9000000001 leaves
  // the field empty for the doctor to fill in.
  const isUnchecked = !!oid && (checkedOid !== oid || (!listed && !number.startsWith('+')))
  // Ties a kept number to both the patient and their number on file. If either differs from when
  // it was kept, the strings don't match and the number on file is offered again.
  const onFile = `${oid || patient?.username} ${number}`
  const sharedTo = useSession(sessionId, (session) => session?.ui.shared_to)
  const current = sharedTo?.onFile === onFile ? sharedTo.number : number
  return {
    details: { patientName: (listed ?? patient)?.username, doctorName, sessionCreatedAt },
    number: isChanging || !isPatientCurrent || isUnchecked ? '' : current,
    // Stored with the session's state, so the number survives closing this dialog.
    keepNumber: (number: string) =>
      useAppStore.getState().setSessionV2Ui(sessionId, { shared_to: { onFile, number } }),
  }
}

/** Sends a note that is open in the session screen to the patient, as a PDF. Mount it to open it. */
export function SendViaWhatsAppDialog({ note, onClose }: { note: SharedNote; onClose: () => void }) {
  const { details, number, keepNumber } = useRecipient(note.sessionId)
  // Null until the doctor edits the field, so that it follows the recipient's number when that
  // arrives or changes.
  const [typed, setTyped] = useState<PhoneValue | null>(null)
  const [phase, setPhase] = useState<'editing' | 'sending' | 'sent'>('editing')
  const [mayLackImage, setMayLackImage] = useState(false)
  const phone = typed ?? splitPhone(number)
  const isValid = isValidPhone(phone)

  useTimeout(phase === 'sent', SENT_SHOWN_MS, onClose)

  async function send(event: SubmitEvent) {
    event.preventDefault()
    if (!isValid || phase !== 'editing') return
    // Fixes the number on screen: a directory update during the send would otherwise change the
    // field while the note goes to the earlier number.
    setTyped(phone)
    // Kept before the outcome is known, so the number is offered again after a failed attempt too.
    keepNumber(toE164(phone))
    setPhase('sending')
    const id = `share-${note.documentId}`
    // Clears the message of an earlier attempt for the same document, which was shown under this
    // id.
    toast.dismiss(id)
    const problem = await keepPageDuring(() => sendNote(note, toE164(phone), details, mayLackImage))
    if (problem === LACKS_IMAGE) setMayLackImage(true)
    if (problem === OTHER_PATIENT) setTyped(null)
    // Renders at once, because the phone field is disabled until then and a disabled field can't
    // take the focus given below.
    flushSync(() => setPhase(problem ? 'editing' : 'sent'))
    const { sessionId } = note
    if (!problem) return tellDoctor({ sessionId, kind: 'success', text: 'Prescription sent via WhatsApp' })
    // In another program, the doctor doesn't see this dialog, and may close it by starting the next visit
    tellDoctor({ sessionId, text: problem, needsDoctor: !document.hasFocus(), id })
    // Disabling the controls dropped the focus.
    focusNumber()
  }

  // Escape or a click outside is ignored during a send, so that its outcome can still be shown
  // here.
  return (
    <Dialog open onOpenChange={() => phase !== 'sending' && onClose()}>
      <DialogContent
        size="sm"
        title={
          <span className="flex items-center gap-2">
            <WhatsAppIcon className="size-5 text-success" />
            Send via WhatsApp
          </span>
        }
        description="Send the prescription PDF to the patient's WhatsApp number."
        onOpenAutoFocus={(event) => {
          // Puts the cursor in the phone field rather than on the dialog's first control.
          event.preventDefault()
          focusNumber()
        }}
        footer={
          <>
            <Button variant="outline" disabled={phase === 'sending'} onClick={onClose}>
              Cancel
            </Button>
            <Button
              type="submit"
              form={FORM_ID}
              className="min-w-28"
              disabled={!isValid || phase !== 'editing'}
            >
              {SEND_BUTTON[phase].icon}
              {SEND_BUTTON[phase].label}
            </Button>
          </>
        }
      >
        <form id={FORM_ID} className="space-y-3" onSubmit={(event) => void send(event)}>
          <div className="text-ink-soft">
            {details.patientName && (
              <p>
                Patient: <span className="font-medium text-ink capitalize">{details.patientName}</span>
              </p>
            )}
            <p>
              Note: <span className="font-medium text-ink">{nameOf(note)}</span>
            </p>
          </div>
          {note.notice}
          {mayLackImage && <Notice tone="warning" title={LACKS_IMAGE} />}
          <WhatsAppPhoneInput value={phone} onChange={setTyped} disabled={phase !== 'editing'} />
          <MessagePreview {...details} />
        </form>
      </DialogContent>
    </Dialog>
  )
}

function WhatsAppPhoneInput(props: Pick<PhoneFieldProps, 'value' | 'onChange' | 'disabled'>) {
  const [wasBlurred, setWasBlurred] = useState(false)
  const { value } = props
  // Waits until the field has been left once, and stays silent for an empty number or one of which
  // only the first few characters are typed.
  const showsError =
    wasBlurred && !isValidPhone(value) && value.digits !== '' && toInternational(value).length > 4
  return (
    <Field
      id={PHONE_ID}
      label="WhatsApp Number"
      error={showsError ? 'Enter a valid phone number' : undefined}
    >
      {(control) => (
        <PhoneField
          {...control}
          {...props}
          placeholder="Enter phone number"
          onBlur={() => setWasBlurred(true)}
        />
      )}
    </Field>
  )
}

/**
 * Keyed by the dialog's phase, so a new phase needs an entry here as well.
 */
const SEND_BUTTON = {
  editing: { icon: <Send />, label: 'Send' },
  sending: { icon: <Spinner />, label: 'Sending...' },
  sent: { icon: <Check />, label: 'Sent!' },
}

/**
 * Repeats the caption's wording as markup, since the real caption marks bold text with asterisks.
 * Change it together with `buildPrescriptionCaption`, or the doctor will approve a text other than
 * the one sent. Unknown details are left out: without a name it reads "Hi,".
 */
function MessagePreview({ patientName, doctorName, sessionCreatedAt }: CaptionDetails) {
  return (
    <section
      aria-label="Message preview"
      className="space-y-2 rounded-lg rounded-tl-none border border-success-line bg-success-soft p-3 [&_b]:font-semibold"
    >
      <p>Hi{patientName && <b> {patientName}</b>},</p>
      <p>
        Your <b>Prescription</b> is ready. Please find it attached and save it for your records.
      </p>
      {sessionCreatedAt && (
        <p>
          <b>Visit Date:</b> {formatVisitDate(sessionCreatedAt)}
        </p>
      )}
      {doctorName && <p>{doctorName}</p>}
    </section>
  )
}
