/*
 * Asks the doctor for one typed value on behalf of the agent and sends it back through the
 * elicitation handle. The outer component settles the label, and the inner one holds the draft and
 * the sending flag. Submit, the Enter key and Resend all pass through the same guard, so neither
 * request starts while another is shown as running. The draft is cleared once a request finishes,
 * ready for the next code.
 */
import { useId, useState, type KeyboardEvent } from 'react'
import { logAskAiEvent } from '@/core/telemetry'
import { Button, Input } from '@/core/ui'
import { TIRSA_COMPONENTS } from '@/features/agent'
import type { ElicitationHandle } from '../../binding'
import { isTypingElsewhere } from '../../panel/typing-elsewhere'

const LABELS = new Map<unknown, string>([
  [TIRSA_COMPONENTS.MOBILE, 'Mobile number'],
  [TIRSA_COMPONENTS.EMAIL, 'Email'],
  [TIRSA_COMPONENTS.OTP, 'Enter the OTP'],
])

/**
 * A pattern that compiles decides alone, and can match just part of the answer unless it is
 * anchored. With no pattern, or one that throws, any answer that is not blank passes.
 */
function isValidAnswer(answer: string, pattern: string | undefined): boolean {
  try {
    if (pattern) return new RegExp(pattern).test(answer)
  } catch {
    // The platform uses another regex dialect; a pattern that does not compile here is ignored
  }
  return answer.trim() !== ''
}

/** A question can arrive at any time, and must not take the rest of a sentence as its answer. */
function isInMidSentence(): boolean {
  // An empty textarea does not count, so the field may still take the focus from a composer with
  // no draft.
  const focused = document.activeElement
  return isTypingElsewhere() || (focused instanceof HTMLTextAreaElement && focused.value !== '')
}

interface AuthElicitationProps {
  elicitation: ElicitationHandle
  sessionId: string
}

/** The field for a mobile number, an email address or a one-time password. */
export function AuthElicitationInput(props: AuthElicitationProps) {
  const { input, component } = props.elicitation
  // The agent's own wording wins if it is a non-empty string, then the label for the component,
  // then a general one.
  const label =
    (typeof input?.['text'] === 'string' && input['text']) || LABELS.get(component) || 'Your answer'
  return <ElicitationTextInput {...props} label={label} />
}

function ElicitationTextInput({ elicitation, sessionId, label }: AuthElicitationProps & { label: string }) {
  const { component, pattern, minLength, maxLength } = elicitation
  const id = useId()
  const [answer, setAnswer] = useState('')
  const [isSending, setIsSending] = useState(false)
  const isValid = isValidAnswer(answer, pattern)
  const isOtp = component === TIRSA_COMPONENTS.OTP

  // One at a time: each call sends or uses up a code
  const send = async (request: () => Promise<void>) => {
    if (isSending) return
    setIsSending(true)
    await request()
    setIsSending(false)
    setAnswer('')
  }
  const submit = () => {
    logAskAiEvent('elicitation_answer_requested', sessionId, { component })
    // Enter gets here even while the Submit button is disabled, so validity is checked again and
    // the refusal is logged.
    if (isValid) void send(() => elicitation.respond(answer.trim()))
    else logAskAiEvent('elicitation_answer_blocked', sessionId, { reason: 'invalid' })
  }
  const resend = () => {
    logAskAiEvent('elicitation_resend_requested', sessionId)
    void send(elicitation.resend)
  }
  const submitOnEnter = ({ key, nativeEvent }: KeyboardEvent) => {
    // During IME composition, Enter confirms the composed characters and must not send the answer.
    if (key === 'Enter' && !nativeEvent.isComposing) submit()
  }

  return (
    <div className="relative mb-2 flex flex-col gap-1.5 rounded-xl border bg-surface p-3 shadow-card">
      <label htmlFor={id} className="text-xs font-medium">
        {label}
      </label>
      <div className="flex gap-2">
        <Input
          id={id}
          autoFocus={!isInMidSentence()}
          autoComplete="off"
          inputMode={isOtp || component === TIRSA_COMPONENTS.MOBILE ? 'numeric' : 'text'}
          minLength={minLength}
          maxLength={maxLength}
          value={answer}
          onChange={(event) => setAnswer(event.target.value)}
          onKeyDown={submitOnEnter}
        />
        <Button disabled={!isValid || isSending} onClick={submit}>
          Submit
        </Button>
        {isOtp && (
          <Button variant="outline" disabled={isSending} onClick={resend}>
            Resend
          </Button>
        )}
      </div>
    </div>
  )
}
