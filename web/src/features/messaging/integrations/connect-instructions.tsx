/*
 * Renders the static text that the doctor reads before linking WhatsApp: uses, setup steps, facts
 * and a folded disclaimer. The wording sits in constants above the markup, and a small list
 * component renders the two plain lists. It holds no state and takes no props, so the dialog
 * around it owns the buttons that the text refers to.
 */
import { ChevronDown, Info } from 'lucide-react'

/**
 * Each text is also its list item's React key, so no two entries of a list may be equal.
 */
const USES = [
  'Send a prescription (Rx) or clinical note the moment the consultation ends.',
  'Reach your patient from your own number, with no new app for them to install.',
  "Skip printouts and e-mail addresses: the note arrives in the patient's WhatsApp chat.",
  'Deliver through WhatsApp itself, with no gateway in between.',
]

/**
 * These are promises to the doctor about how messages travel. A change to the way documents are
 * sent has to be checked against them, and against the terms and the boxed note below.
 */
const FACTS = [
  'Works with any personal or WhatsApp Business account.',
  'Messages are sent from your own number.',
  'Built only for delivering prescriptions and clinical notes.',
  'Messages go out through WhatsApp directly.',
  "Messages are never routed through or stored on Nalvo's servers.",
  'You can remove the link from NalvoScribe or from your WhatsApp app.',
]

/**
 * Maps each bold lead to its paragraph. Object keys that aren't whole numbers keep the order they
 * are written in, so this is also the order on screen.
 */
const TERMS = {
  'How it works.':
    "This feature uses an open-source WhatsApp client over WhatsApp's official Linked Devices feature. It is not affiliated with or endorsed by WhatsApp or Meta.",
  'Your data.':
    'Messages pass directly between your device and WhatsApp. Nalvo does not read, store or process their contents, your contacts or your chat history.',
  'Your responsibility.':
    "Use it only for legitimate clinical communication with patients who have agreed to it. You are responsible for their consent, and for following WhatsApp's terms, applicable laws and professional standards.",
  'Service availability.':
    'WhatsApp may restrict or suspend accounts, including those with linked devices. The stability of the link depends on your device and network. Nalvo has no control over either and is not liable for them.',
  'No warranty.':
    'The integration is provided "as is" and "as available", with no guarantee of uninterrupted access, timely delivery or compatibility with future versions of WhatsApp.',
  'Changes.':
    'The integration may be updated, limited or discontinued. By continuing to use it you accept the changed terms.',
}

/**
 * The bullets need `list-disc` here, while the indent and spacing come from the wrapper's nested
 * selectors in `ConnectInstructions`.
 */
const Points = ({ points }: { points: string[] }) => (
  <ul className="list-disc">
    {points.map((point) => (
      <li key={point}>{point}</li>
    ))}
  </ul>
)

/**
 * The setup steps quote the label of the dialog's Enable button, and their last one relies on the
 * card's Disable button. Renaming or moving either means rewording the steps.
 */
export function ConnectInstructions() {
  // The selectors on this wrapper style the nested headings, bold text and lists, so the markup
  // inside carries few classes of its own. The terms use a native `details` element, which starts
  // closed and opens without any React state; `group-open` turns the arrow.
  return (
    <div className="space-y-4 text-ink-soft [&_:is(b,h3)]:font-semibold [&_:is(b,h3)]:text-ink [&_:is(ol,ul)]:mt-1 [&_:is(ol,ul)]:space-y-0.5 [&_:is(ol,ul)]:pl-5">
      <p>
        Link your WhatsApp account to NalvoScribe to send a prescription or clinical note right after the
        consultation. Setup takes under a minute: you scan a QR code from your phone. Personal and WhatsApp
        Business accounts both work.
      </p>
      <section>
        <h3>What you can do</h3>
        <Points points={USES} />
      </section>
      <section>
        <h3>How to set up</h3>
        <ol className="list-decimal">
          <li>
            Click <b>Enable</b> below
          </li>
          <li>A QR code will appear, open WhatsApp on your phone</li>
          <li>
            Go to <b>Linked Devices</b> and scan the QR code
          </li>
          <li>Once linked, your WhatsApp number is active for sending messages</li>
          <li>You can unlink anytime from this page or from your WhatsApp app</li>
        </ol>
      </section>
      <section>
        <h3>Good to know</h3>
        <Points points={FACTS} />
      </section>
      <div className="rounded-lg border bg-sunken p-3 text-xs">
        <p className="flex gap-2">
          <Info aria-hidden className="size-4 shrink-0" />
          This integration is built on an open-source client library that runs on your device. Nothing touches
          Nalvo's servers, and WhatsApp's end-to-end encryption stays intact.
        </p>
        <details className="group mt-2 space-y-2 border-t pt-2">
          <summary className="mb-0 flex items-center justify-between font-medium text-ink group-open:mb-2">
            Disclaimer and terms
            <ChevronDown aria-hidden className="size-4 transition-transform group-open:rotate-180" />
          </summary>
          {Object.entries(TERMS).map(([lead, text]) => (
            <p key={lead}>
              <b>{lead}</b> {text}
            </p>
          ))}
        </details>
      </div>
    </div>
  )
}
