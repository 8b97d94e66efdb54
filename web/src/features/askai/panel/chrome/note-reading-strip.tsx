/** Names the note that the assistant works on. Its lower edge lies behind the composer. */
export function NoteReadingStrip({ label, isReadOnly = false }: { label: string; isReadOnly?: boolean }) {
  return (
    <p className="mx-2 -mb-2 truncate rounded-t-lg border bg-sunken px-3 pt-1 pb-3 text-center text-xs text-ink-soft">
      {isReadOnly ? 'Currently reading' : 'Currently editing'}{' '}
      <b className="font-semibold text-ink">{label}</b>
    </p>
  )
}
