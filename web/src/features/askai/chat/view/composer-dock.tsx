/*
 * Stacks what sits below the thread: the strip for the note being read, the field for a sign-in
 * question, and the composer. Props that the dock does not use itself go on to the composer
 * untouched.
 */
import { memo } from 'react'
import { useStore } from 'zustand'
import type { ElicitationHandle } from '../../binding'
import type { ReadableNote } from '../../bridge/context-snapshot'
import { askAiPanelStore } from '../../panel-store'
import { AskAiComposer, type AskAiComposerProps } from '../../panel/chrome/composer'
import { NoteReadingStrip } from '../../panel/chrome/note-reading-strip'
import { AuthElicitationInput } from './auth-elicitation-input'
import { DictationWaveform } from './dictation-waveform'

interface AskAiComposerDockProps extends AskAiComposerProps {
  sessionId: string
  activeNote?: ReadableNote
  authElicitation: ElicitationHandle | null
}

/**
 * The key joins the tool key and the component, so going from mobile number to OTP mounts a new
 * field with an empty draft.
 */
export const AskAiComposerDock = memo(
  ({ sessionId, activeNote, authElicitation, ...composer }: AskAiComposerDockProps) => {
    // The composer asks for focus only in an open panel with no sign-in question, whose field
    // would otherwise lose it.
    const isOpen = useStore(askAiPanelStore, (state) => state.isOpen)
    return (
      <>
        {activeNote && <NoteReadingStrip label={activeNote.name} isReadOnly={activeNote.access === 'read'} />}
        {authElicitation && (
          <AuthElicitationInput
            key={`${authElicitation.tool_key}:${authElicitation.component}`}
            elicitation={authElicitation}
            sessionId={sessionId}
          />
        )}
        <AskAiComposer
          {...composer}
          waveform={<DictationWaveform />}
          shouldFocus={isOpen && !authElicitation}
        />
      </>
    )
  },
)
