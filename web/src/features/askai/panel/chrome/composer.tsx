/*
 * Draws the message box of the assistant: file chips, a growing text field, and the buttons to
 * attach, dictate, send or stop. It is controlled: the draft, the files and the dictation status
 * belong to the parent, which learns of input through callbacks and passes new props back. The
 * status and `isBusy` decide which buttons show. Much of the code here keeps the focus in the text
 * field, since buttons come and go as that state changes.
 */
import { ArrowUp, Mic, Paperclip, Square } from 'lucide-react'
import { useEffect, useRef, type KeyboardEvent, type MouseEvent, type ReactNode } from 'react'
import { cn, Spinner } from '@/core/ui'
import { isTypingElsewhere } from '../typing-elsewhere'
import { AskAiIconButton } from './controls'
import { FileChipList, type AttachmentChip } from './file-chips'

export interface Dictation {
  status: 'off' | 'listening' | 'transcribing'
  onStart: () => void
}

export interface Attachments {
  files: readonly AttachmentChip[]
  onAdd: () => void
  onRemove: (id: string) => void
  onOpen: (id: string) => void
}

export interface AskAiComposerProps {
  value: string
  onChange: (value: string) => void
  onSend: () => void
  onStop?: () => void
  isBusy: boolean
  isDisabled?: boolean
  canDictate?: boolean
  dictation?: Dictation
  /** The microphone's level, shown while listening. */
  waveform?: ReactNode
  /**
   * With an id other than the default, `focusComposer` does not find this field.
   */
  inputId?: string
  chips?: ReactNode
  shouldFocus?: boolean
  /** Without it there is no attach button. */
  attach?: Attachments
}

const INPUT_ID = 'ask-ai-composer'

/**
 * Focuses without scrolling the page and puts the caret behind the last character, so that typing
 * continues the draft. A null input is ignored.
 */
function focusAtEnd(input: HTMLTextAreaElement | null): void {
  input?.focus({ preventScroll: true })
  input?.setSelectionRange(input.value.length, input.value.length)
}

/** For a button in the thread that disappears when it is pressed, and would take the focus with it. */
export const focusComposer = () => focusAtEnd(document.querySelector(`#${INPUT_ID}`))

export function AskAiComposer(props: AskAiComposerProps) {
  const { value, onChange, onSend, onStop, isBusy, dictation, attach } = props
  const { isDisabled = false, shouldFocus = false, inputId = INPUT_ID } = props
  const input = useRef<HTMLTextAreaElement>(null)
  const isListening = dictation?.status === 'listening'
  const isTranscribing = dictation?.status === 'transcribing'
  // Blanks alone do not count as a message, but one file without any text does.
  const hasContent = value.trim() !== '' || Boolean(attach?.files.length)
  // Dictation is offered only for an empty, idle composer: one typed letter or one attached file
  // hides the button, and clearing the draft brings it back.
  const offersDictation = props.canDictate && !isListening && !isDisabled && !isBusy && !hasContent

  // The chat may load long after the panel has opened, when the doctor is back in the note
  useEffect(() => {
    // `isDisabled` is a dependency so that a composer that starts out disabled still gets the
    // focus once it is enabled.
    if (shouldFocus && !isDisabled && !isTypingElsewhere()) focusAtEnd(input.current)
  }, [shouldFocus, isDisabled])

  // The dictate button has just gone, and Enter finishes the dictation
  useEffect(() => {
    if (isListening) focusAtEnd(input.current)
  }, [isListening])

  const sendOnEnter = (event: KeyboardEvent) => {
    // Shift+Enter keeps its line break, and an Enter that confirms a character in an input method
    // must not send half a word.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    // Called even while a reply runs or the draft is empty, unlike the Send button, so the parent
    // has to decide whether anything is sent. While listening, the same call ends the dictation.
    onSend()
  }

  // Send and Stop disappear when they are pressed, and would take the focus with them
  const pressAndRefocus = (action?: () => void) => {
    // The action runs first; the text field outlives both buttons, so it can take the focus right
    // after.
    action?.()
    focusAtEnd(input.current)
  }

  const focusFromFrame = (event: MouseEvent) => {
    // A press on a control inside the frame keeps its normal effect, including placing the caret
    // in the text field itself.
    if (isDisabled || (event.target as Element).closest('button, a, input, textarea, [role=button]')) return
    // Without this, pressing the padding would blur the text field.
    event.preventDefault()
    // A field that already has the focus keeps its caret and selection; only a new focus moves the
    // caret to the end.
    if (document.activeElement !== input.current) focusAtEnd(input.current)
  }

  return (
    <div
      role="presentation"
      className={cn(
        'relative flex flex-col gap-1.5 rounded-xl border border-line-strong p-2 shadow-control transition-colors',
        isDisabled ? 'bg-sunken' : 'cursor-text bg-surface has-[textarea:focus]:border-primary',
      )}
      onMouseDown={focusFromFrame}
    >
      {props.chips}
      {attach && (
        <FileChipList attachments={attach.files} onOpen={attach.onOpen} onRemove={attach.onRemove} />
      )}
      <label htmlFor={inputId} className="sr-only">
        Ask AI
      </label>
      <textarea
        ref={input}
        id={inputId}
        rows={1}
        value={value}
        placeholder={isDisabled ? 'This chat is closed' : isListening ? 'Listening…' : 'Ask anything…'}
        disabled={isDisabled}
        readOnly={isListening}
        className="field-sizing-content max-h-40 w-full resize-none px-1.5 py-1 outline-none"
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={sendOnEnter}
      />
      <div className="flex items-center gap-1.5">
        {attach && !isDisabled && !isListening && !isTranscribing && (
          <AskAiIconButton
            size="sm"
            aria-label="Attach file"
            title="Attach PDF or image"
            onClick={attach.onAdd}
          >
            <Paperclip />
          </AskAiIconButton>
        )}
        <div className="min-w-0 flex-1 px-1.5">{isListening && props.waveform}</div>
        {(isTranscribing || offersDictation) && (
          <DictateButton isTranscribing={isTranscribing} onClick={dictation?.onStart} />
        )}
        {isBusy ? (
          <AskAiIconButton
            variant="outline"
            aria-label="Stop"
            title="Stop"
            onClick={() => pressAndRefocus(onStop)}
          >
            <Square className="size-3 fill-current" />
          </AskAiIconButton>
        ) : (
          <AskAiIconButton
            variant="primary"
            aria-label="Send"
            title={isListening ? 'Send voice message' : undefined}
            disabled={isDisabled || !(isListening || hasContent)}
            onClick={() => pressAndRefocus(onSend)}
          >
            <ArrowUp />
          </AskAiIconButton>
        )}
      </div>
    </div>
  )
}

/**
 * Serves two states: a microphone that starts dictation, and a disabled spinner while the speech
 * is transcribed, so that it cannot be started a second time.
 */
function DictateButton({ isTranscribing, onClick }: { isTranscribing: boolean; onClick?: () => void }) {
  const label = isTranscribing ? 'Transcribing' : 'Dictate'
  return (
    <AskAiIconButton
      size="sm"
      aria-label={label}
      title={label}
      disabled={isTranscribing}
      aria-busy={isTranscribing || undefined}
      onClick={onClick}
    >
      {isTranscribing ? <Spinner /> : <Mic />}
    </AskAiIconButton>
  )
}
