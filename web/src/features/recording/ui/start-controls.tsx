/*
 * Offers the ways to begin a session: recording, a teleconsultation, or a menu for an existing
 * transcript or voice file. Which of them appear depends on the session's link and status, read
 * from the store, and on which callbacks the parent passes. The teleconsultation button uses the
 * same `onStart` as the main button and opens the meeting link besides.
 */
import { ChevronDown, FileText, Upload, Video } from 'lucide-react'
import { useHost, useSystem } from '@/core/platform'
import { useSession } from '@/core/store'
import {
  Button,
  ButtonWrapper,
  cn,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  toast,
  TooltipContent,
  TooltipRoot,
  TooltipTrigger,
} from '@/core/ui'
import { StartRecordingIcon } from './start-recording-icon'

interface StartControlsProps {
  sessionId: string
  isPastSession: boolean
  /**
   * Dims the main button, which keeps its click handler, but disables the menu and the
   * teleconsultation.
   */
  isAnotherSessionActive: boolean
  isStarting: boolean
  onStart: () => void
  /**
   * Shown inside the menu, so it has no effect unless `onAddTranscript` is given as well.
   */
  onUploadVoice?: (() => void) | undefined
  onAddTranscript?: (() => void) | undefined
}

export function StartControls(props: StartControlsProps) {
  const { sessionId, isPastSession, isAnotherSessionActive, isStarting, onStart, onAddTranscript } = props
  const teleLink = useSession(sessionId, (session) => session?.tele_link)
  const userStatus = useSession(sessionId, (session) => session?.user_status)
  // A past session keeps the menu only while its status is still "init": with a transcript
  // handler, a past session at "commit" has no menu, while one that is not past has it at any
  // status. The value also squares off the main button's right corners, so that the two buttons
  // join.
  const hasMenu = onAddTranscript && (!isPastSession || userStatus === 'init')
  return (
    <div className="flex items-center gap-2">
      {teleLink && !isPastSession && (
        <TeleconsultationButton
          link={teleLink}
          disabled={isStarting || isAnotherSessionActive}
          onStart={onStart}
        />
      )}
      <div className="flex">
        <ButtonWrapper
          size="lg"
          isLoading={isStarting}
          className={cn('text-sm', isAnotherSessionActive && 'opacity-50', hasMenu && 'rounded-r-none')}
          onClick={onStart}
        >
          <StartRecordingIcon width={24} height={18} />
          Start transcribing
        </ButtonWrapper>
        {hasMenu && (
          <DropdownMenu modal={false}>
            <DropdownMenuTrigger asChild disabled={isAnotherSessionActive}>
              <Button
                size="lg"
                aria-label="More ways to start"
                className="rounded-l-none border-l-primary-foreground/25 px-2.5"
              >
                <ChevronDown />
              </Button>
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end">
              <DropdownMenuItem onSelect={onAddTranscript}>
                <FileText />
                Generate from transcript
              </DropdownMenuItem>
              {props.onUploadVoice && (
                <DropdownMenuItem onSelect={props.onUploadVoice}>
                  <Upload />
                  Upload voice recording
                </DropdownMenuItem>
              )}
            </DropdownMenuContent>
          </DropdownMenu>
        )}
      </div>
    </div>
  )
}

/** Records the video call, which opens in the doctor's browser. */
function TeleconsultationButton({
  link,
  disabled,
  onStart,
}: {
  link: string
  disabled: boolean
  onStart: () => void
}) {
  // Elsewhere the button stays visible but disabled, and the tooltip tells where the feature is
  // available.
  const isDesktop = useHost() === 'desktop'
  const system = useSystem()
  const begin = () => {
    // Called before the link is opened and not awaited. If the link then fails to open, a toast
    // says so, and whatever `onStart` began is left running.
    onStart()
    system.openExternal(link).catch(() => toast.error("Couldn't open the meeting link."))
  }
  return (
    <TooltipRoot>
      <TooltipTrigger>
        {/* A disabled button has no tooltip of its own. */}
        <span>
          <Button
            variant="outline"
            size="lg"
            className="w-11 px-0"
            aria-label="Start teleconsultation"
            disabled={!isDesktop || disabled}
            onClick={begin}
          >
            <Video />
          </Button>
        </span>
      </TooltipTrigger>
      <TooltipContent sideOffset={6}>
        {isDesktop
          ? 'Start teleconsultation'
          : 'Teleconsultation is available on the nalvo.scribe desktop app'}
      </TooltipContent>
    </TooltipRoot>
  )
}
