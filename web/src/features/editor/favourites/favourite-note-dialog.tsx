/*
 * Asks for the name under which a note becomes a favourite, with a tutorial in front if the caller
 * wants one. The caller owns `open`; the step shown is kept here, and the tutorial's button swaps
 * in the name form within the same dialog. The form hands the trimmed name to `onAdd` and closes
 * the dialog only if that resolves to true.
 */
import { useState, type FormEvent } from 'react'
import { Badge, Button, ButtonWrapper, Dialog, DialogContent, Input } from '@/core/ui'

/**
 * The order counts: an entry's index gives its step label and its picture, so the first one shows
 * step-1.png.
 */
const TUTORIAL_STEPS = [
  { title: 'Star a note', description: "Save any note you'd like to reuse in another session later." },
  { title: 'Open the + menu', description: 'In the tab bar of any new session, to see your saved notes.' },
  {
    title: 'Add the note, edit freely',
    description: 'Added as a new, pre-filled tab. Change anything you need to.',
  },
]

interface FavouriteNoteDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  showTutorial: boolean
  defaultName: string
  onAdd: (name: string) => Promise<boolean>
}

export function FavouriteNoteDialog({
  open,
  onOpenChange,
  showTutorial,
  defaultName,
  onAdd,
}: FavouriteNoteDialogProps) {
  // A copy of the prop, so that continuing can leave the tutorial while `showTutorial` is still
  // true.
  const [isTutorial, setIsTutorial] = useState(showTutorial)
  const [wasOpen, setWasOpen] = useState(open)
  // Done while rendering, not in an effect, so React renders again with the right step before
  // anything of the old one is painted. Updating `wasOpen` ends the repetition. Only an opening
  // resets the step; a closing dialog keeps the one it shows.
  if (open !== wasOpen) {
    setWasOpen(open)
    if (open) setIsTutorial(showTutorial)
  }

  const tutorialTitle = (
    <span className="flex items-center gap-2">
      How favourite notes work <Badge tone="success">NEW FEATURE</Badge>
    </span>
  )
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        style={{ maxWidth: isTutorial ? '54rem' : '29rem' }}
        title={isTutorial ? tutorialTitle : 'Add to favourite notes?'}
        description={
          <>
            <span className="sr-only">Save this note to favourites for quick access later</span>
            {isTutorial
              ? 'Save any note once, then reuse it as a starting point for future sessions.'
              : "Give this note a name so it's easy to find in your favourites. Later changes to this note change the favourite, too."}
          </>
        }
      >
        {isTutorial ? (
          <Tutorial onContinue={() => setIsTutorial(false)} />
        ) : (
          <NameForm defaultName={defaultName} onAdd={onAdd} onAdded={() => onOpenChange(false)} />
        )}
      </DialogContent>
    </Dialog>
  )
}

function Tutorial({ onContinue }: { onContinue: () => void }) {
  return (
    <>
      <ol className="grid gap-4 sm:grid-cols-3">
        {TUTORIAL_STEPS.map(({ title, description }, index) => (
          <li key={title}>
            <img
              src={`/assets/favourite-notes/step-${index + 1}.png`}
              alt=""
              width={224}
              height={128}
              className="h-auto w-full max-w-66 rounded-lg border"
            />
            <p className="mt-3 text-[11px] font-semibold tracking-wide text-ink-faint">STEP {index + 1}</p>
            <p className="font-medium">{title}</p>
            <p className="text-ink-soft">{description}</p>
          </li>
        ))}
      </ol>
      <div className="mt-5 flex justify-end">
        <Button onClick={onContinue}>Continue to add</Button>
      </div>
    </>
  )
}

/**
 * Defined outside the component so that the ref keeps its identity: React calls it when the input
 * mounts, and with null when it goes. A function created on each render would select the text
 * again after every keystroke, and the next letter would replace it.
 */
const focusAndSelect = (input: HTMLInputElement | null) => {
  input?.focus()
  input?.select()
}

function NameForm({
  defaultName,
  onAdd,
  onAdded,
}: Pick<FavouriteNoteDialogProps, 'defaultName' | 'onAdd'> & { onAdded: () => void }) {
  // The default only seeds the field; a later change of the prop leaves what was typed.
  const [name, setName] = useState(defaultName)
  const [isBusy, setIsBusy] = useState(false)

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // A name of spaces counts as empty, and a second submit during a pending one is ignored, so a
    // note is not added twice.
    if (!name.trim() || isBusy) return
    setIsBusy(true)
    // `finally` ends the busy state on success and failure alike and passes the result through.
    // After false, the form stays with the typed name for another try.
    const isAdded = await onAdd(name.trim()).finally(() => setIsBusy(false))
    if (isAdded) onAdded()
  }

  return (
    <form onSubmit={(event) => void submit(event)}>
      <label htmlFor="favourite-note-name" className="mb-1.5 block font-medium">
        Note name
      </label>
      <Input
        ref={focusAndSelect}
        id="favourite-note-name"
        placeholder="Enter a name for this note"
        autoComplete="off"
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <div className="mt-5 flex justify-end">
        <ButtonWrapper type="submit" isLoading={isBusy} disabled={!name.trim()}>
          Add
        </ButtonWrapper>
      </div>
    </form>
  )
}
