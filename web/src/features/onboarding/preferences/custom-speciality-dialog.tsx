/*
 * Asks for the name of a speciality in a dialog that is open for as long as it is mounted, so the
 * parent has to unmount it when onClose is called.
 */
import { useState, type SubmitEvent } from 'react'
import { Button, Dialog, DialogContent, Input } from '@/core/ui'

export function CustomSpecialityDialog({
  onAdd,
  onClose,
}: {
  onAdd: (name: string) => void
  onClose: () => void
}) {
  const [text, setText] = useState('')

  function add(event: SubmitEvent) {
    event.preventDefault()
    // Blank text neither adds anything nor closes the dialog. Otherwise the trimmed name is handed
    // over before closing.
    if (!text.trim()) return
    onAdd(text.trim())
    onClose()
  }

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        size="sm"
        title="Can’t find your specialty in the list?"
        description="Add it here so we can personalize note formats and terminology."
      >
        <form className="flex gap-2" onSubmit={add}>
          <Input
            aria-label="Speciality"
            placeholder="Type here..."
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
          <Button type="submit" disabled={!text.trim()}>
            Add
          </Button>
        </form>
      </DialogContent>
    </Dialog>
  )
}
