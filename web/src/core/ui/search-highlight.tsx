interface SearchHighlightProps {
  text: string
  query: string
  /** The look of the match. */
  className: string
}

/** A text in which the first match of a search is marked. */
export function SearchHighlight({ text, query, className }: SearchHighlightProps) {
  const start = query ? text.toLowerCase().indexOf(query.toLowerCase()) : -1
  if (start < 0) return text
  const end = start + query.length
  return (
    <>
      {text.slice(0, start)}
      <mark className={className}>{text.slice(start, end)}</mark>
      {text.slice(end)}
    </>
  )
}
