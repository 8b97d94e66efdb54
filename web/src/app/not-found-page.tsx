/*
 * Shows a full-page notice whose button links to the new-session page; `replace` drops this
 * address from the history, so Back does not return to it.
 */
import { FileQuestionMark } from 'lucide-react'
import { Link } from 'react-router'
import { FullPageNotice } from '@/core/startup'
import { Button } from '@/core/ui'

export function NotFoundPage() {
  return (
    <FullPageNotice
      icon={<FileQuestionMark />}
      title="There is no such page"
      text="The link may be old, or the address mistyped."
    >
      <Button asChild>
        <Link to="/new-session" replace>
          Start a new session
        </Link>
      </Button>
    </FullPageNotice>
  )
}
