/*
 * Lays out an icon beside a column of title, description, numbered list and action, leaving out
 * the parts that are not given. It returns a fragment, so the parent must be a flex container for
 * the icon and the text to sit side by side.
 */
import type { ReactNode } from 'react'

interface MessageBodyProps {
  icon?: ReactNode
  title?: ReactNode
  description?: ReactNode
  listItems?: readonly string[] | undefined
  action?: ReactNode
}

/** The icon and the text of a banner or a toast. */
export const MessageBody = ({ icon, title, description, listItems, action }: MessageBodyProps) => (
  <>
    {icon && (
      <span aria-hidden className="mt-0.5 shrink-0 [&_svg]:size-4">
        {icon}
      </span>
    )}
    <div className="min-w-0 flex-1">
      {title && <p className="font-medium">{title}</p>}
      {description && <p>{description}</p>}
      {listItems && listItems.length > 0 && (
        <ol className="mt-1 list-decimal pl-5">
          {listItems.map((item, index) => (
            <li key={index}>{item}</li>
          ))}
        </ol>
      )}
      {action && <div className="mt-2">{action}</div>}
    </div>
  </>
)
