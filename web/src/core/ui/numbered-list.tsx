/**
 * Renders strings as a numbered list, or nothing when there are none.
 */
export function NumberedList({ items }: { items?: readonly string[] }) {
  if (!items?.length) return null
  return (
    <ol className="mt-1 list-decimal pl-5">
      {items.map((item, index) => (
        <li key={index}>{item}</li>
      ))}
    </ol>
  )
}
