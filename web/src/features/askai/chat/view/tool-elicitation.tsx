/*
 * Shows the options that the agent attached to a reply and sends the doctor's choice back as a
 * chat message. The entry comes from the shared elicitation state by tool key, and its component
 * selects single-choice pills or a list of checkboxes. Both report through the same onAnswer,
 * which logs, returns the focus to the composer and sends the message with the tool key.
 */
import { useState } from 'react'
import { isRecord } from '@common/is-record.ts'
import { logAskAiEvent } from '@/core/telemetry'
import { Button, Checkbox, cn } from '@/core/ui'
import { TIRSA_COMPONENTS } from '@/features/agent'
import {
  questionText,
  useVantri,
  type ElicitationEntry,
  type ElicitationOption,
  type Vantri,
} from '../../binding'
import { focusComposer } from '../../panel/chrome/composer'
import { AskAiQuickReplies } from '../reply/quick-replies'

interface ToolElicitationProps {
  toolKey: string
  replyText: string
  sessionId: string
  /** The chat has moved on from this reply. */
  disabled: boolean
  sendMessage: Vantri['sendMessage']
}

interface ChoiceProps {
  options: ElicitationOption[]
  disabled: boolean
  onAnswer: (message: string, option?: ElicitationOption) => void
}

/**
 * The input comes from the agent, so its shape is checked here. Anything but an array gives no
 * options, and an entry such as { label: 'Yes' } is dropped for want of a value.
 */
function optionsOf({ input }: ElicitationEntry): ElicitationOption[] {
  const options: unknown[] = Array.isArray(input?.['options']) ? input['options'] : []
  return options.filter(
    (option): option is ElicitationOption =>
      isRecord(option) && typeof option['label'] === 'string' && option['value'] !== undefined,
  )
}

/** A choice that the agent offers under its reply. */
export function ToolElicitation({
  toolKey,
  replyText,
  sessionId,
  disabled,
  sendMessage,
}: ToolElicitationProps) {
  const entry = useVantri((state) => state.elicitationState[toolKey])
  // No entry is stored under this key, so there is nothing to ask.
  if (!entry) return null
  const { component } = entry
  const question = questionText(entry.input)
  // Restored from a stored chat and never answered, so it can still be answered
  const isRestored = entry.disabled && !entry.active && !entry.response_value
  // A chat that has moved on locks the choice in any case. Otherwise a disabled entry is locked
  // too, unless it is restored: disabled, not active and without a response leaves it open.
  const props: ChoiceProps = {
    options: optionsOf(entry),
    disabled: disabled || (entry.disabled && !isRestored),
    onAnswer(message, selectedComponent) {
      logAskAiEvent('elicitation_answer_requested', sessionId, {
        component,
        tool_key: toolKey,
        is_restored: isRestored,
      })
      focusComposer()
      void sendMessage({ message, toolCalled: true, tool_key: toolKey, selectedComponent })
    },
  }
  // Other components, such as the mobile number or OTP, are not drawn here.
  if (component !== TIRSA_COMPONENTS.PILL && component !== TIRSA_COMPONENTS.MULTI) return null
  return (
    <>
      {/* Without a text of its own, the reply is the question */}
      {!replyText.includes(question) && <p>{question}</p>}
      {component === TIRSA_COMPONENTS.PILL ? (
        <PillElicitation {...props} />
      ) : (
        <MultiSelectElicitation {...props} />
      )}
    </>
  )
}

function PillElicitation({ options, disabled, onAnswer }: ChoiceProps) {
  const [picked, setPicked] = useState<number>()
  const pick = (_label: string, position: number) => {
    // Positions count from 1, so the first pill is options[0]. This also lets the test for picked
    // below treat every position as true.
    const option = options[position - 1]!
    setPicked(position)
    onAnswer(option.value, option)
  }
  // A pick locks the pills at once, without waiting for the stored entry to change.
  const phase = disabled || picked ? 'disabled' : 'entering'
  return (
    <AskAiQuickReplies
      replies={options.map(({ label }) => label)}
      picked={picked}
      phase={phase}
      onPick={pick}
    />
  )
}

function MultiSelectElicitation({ options, disabled, onAnswer }: ChoiceProps) {
  // Holds values rather than positions, so two options with the same value are ticked and unticked
  // together.
  const [ticked, setTicked] = useState<string[]>([])
  const [isConfirmed, setIsConfirmed] = useState(false)
  const isClosed = disabled || isConfirmed
  // Values stay in the order of ticking. With a and b ticked, unticking a and ticking it again
  // gives b, a, and that is the order sent.
  const toggle = (value: string) =>
    setTicked(ticked.includes(value) ? ticked.filter((other) => other !== value) : [...ticked, value])
  const confirm = () => {
    setIsConfirmed(true)
    // Several values go out as one text, such as "b, a", with no single option to pass along.
    onAnswer(ticked.join(', '))
  }
  return (
    <div
      role="group"
      aria-label="Select multiple options"
      className={cn('flex max-w-80 flex-col gap-2 rounded-lg border p-3', isClosed && 'text-ink-faint')}
    >
      <p className="text-xs font-medium text-ink-soft">Select multiple options:</p>
      {options.map(({ label, value }, index) => (
        <label key={index} className="flex items-center gap-2">
          <Checkbox
            value={value}
            checked={ticked.includes(value)}
            disabled={isClosed}
            onCheckedChange={() => toggle(value)}
          />
          {label}
        </label>
      ))}
      <Button size="sm" className="self-end" disabled={isClosed || ticked.length === 0} onClick={confirm}>
        Confirm
      </Button>
    </div>
  )
}
