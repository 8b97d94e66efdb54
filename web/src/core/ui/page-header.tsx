/*
 * Draws a page's top bar, with either a breadcrumb trail or a plain title on the left and the
 * page's actions on the right. The main heading comes from the title or from the crumb marked as
 * current, never from both.
 */
import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { Link } from 'react-router'

export interface Breadcrumb {
  label: string
  /**
   * Together with the label it forms the React key, so that pair must be unique in the trail.
   */
  href: string
  /**
   * Renders the crumb as the heading instead of a link, so its href is not followed.
   */
  isCurrentPage?: boolean
}

interface PageHeaderProps {
  /**
   * Shown only when there are no breadcrumbs.
   */
  title: string
  breadcrumbs?: Breadcrumb[]
  /** The page's actions, at the right. */
  children?: ReactNode
}

/** The bar that stays at the top while the page scrolls. */
export function PageHeader({ title, breadcrumbs = [], children }: PageHeaderProps) {
  return (
    <header className="sticky top-0 z-20 flex h-14 shrink-0 items-center gap-4 border-b bg-surface px-5">
      {breadcrumbs.length > 0 ? (
        <nav aria-label="Breadcrumb" className="min-w-0 flex-1">
          <ol className="flex items-center gap-1.5">
            {breadcrumbs.map((crumb, index) => (
              <li key={crumb.href + crumb.label} className="flex min-w-0 items-center gap-1.5">
                {index > 0 && <ChevronRight aria-hidden className="size-4 shrink-0 text-ink-faint" />}
                {crumb.isCurrentPage ? (
                  <h1 aria-current="page" className="max-w-40 truncate font-semibold lg:max-w-none">
                    {crumb.label}
                  </h1>
                ) : (
                  <Link to={crumb.href} className="rounded-xs text-ink-soft hover:text-ink hover:underline">
                    {crumb.label}
                  </Link>
                )}
              </li>
            ))}
          </ol>
        </nav>
      ) : (
        <h1 className="min-w-0 flex-1 truncate text-base font-semibold">{title}</h1>
      )}
      {children && <div className="flex shrink-0 items-center gap-2">{children}</div>}
    </header>
  )
}
