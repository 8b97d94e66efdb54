/*
 * Draws the button that opens the assistant, with its logo, online dot and keyboard shortcut.
 * Whether the panel is open is left to the parent, which passes `onOpen`.
 */
import { ChevronsLeft } from 'lucide-react'
import { Button } from '@/core/ui'
import { AskAiChatIcon } from './chat-icon'
import { LabelTooltip } from './controls'

interface AskAiLauncherProps {
  isOnline: boolean
  shortcutLabel: string
  onOpen: () => void
  autoFocus?: boolean
}

export function AskAiLauncher({ isOnline, shortcutLabel, onOpen, autoFocus }: AskAiLauncherProps) {
  // Repeats the shortcut because the key label inside the button is hidden in narrow windows. That
  // label is also hidden from screen readers, which get the keys from `aria-keyshortcuts`.
  const tooltip = (
    <>
      Open Ask AI <span className="opacity-70">{shortcutLabel}</span>
    </>
  )
  return (
    <LabelTooltip label={tooltip}>
      <Button
        variant="quiet"
        aria-keyshortcuts="Meta+I Control+I"
        className="group h-8 gap-1.5 px-1.5 text-ink"
        autoFocus={autoFocus}
        onClick={onOpen}
      >
        <AskAiChatIcon size={24} isOnline={isOnline} />
        Ask AI
        <kbd
          aria-hidden
          className="rounded-xs border bg-sunken px-1 font-sans text-[10px] leading-4 text-ink-soft max-md:hidden"
        >
          {shortcutLabel}
        </kbd>
        <ChevronsLeft className="text-ink-faint transition-transform group-hover:-translate-x-0.5" />
      </Button>
    </LabelTooltip>
  )
}
