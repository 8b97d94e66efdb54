/*
 * Search row whose input keeps its own text and passes it to the parent once typing pauses, beside
 * the list's filter buttons and a refresh button. Keystrokes go through type into the text state
 * and a timer. Values come back through the effect on value, where lastSent tells an echo from an
 * outside change.
 */
import { RefreshCw } from 'lucide-react'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { Button, cn, Hint, Input } from '@/core/ui'

interface SidebarSearchBarProps {
  value: string
  onChange: (text: string) => void
  placeholder: string
  /** Ignored while a refresh is running. */
  onRefresh: () => Promise<void>
  /** The list's own filter buttons. */
  children: ReactNode
}

const DEBOUNCE_MS = 250

export function SidebarSearchBar({
  value,
  onChange,
  placeholder,
  onRefresh,
  children,
}: SidebarSearchBarProps) {
  const [text, setText] = useState(value)
  const [isRefreshing, setIsRefreshing] = useState(false)
  // The last text shared with the parent. If "ab" was sent and comes back while the input already
  // holds "abc", the effect sees the match and leaves the newer typing alone.
  const lastSent = useRef(value)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)

  useEffect(() => () => clearTimeout(timer.current), [])
  useEffect(() => {
    if (value === lastSent.current) return
    lastSent.current = value
    // Drops typing that wasn't sent yet, which would otherwise replace the new value when its
    // timer fires.
    clearTimeout(timer.current)
    setText(value)
  }, [value])

  const type = (typed: string) => {
    setText(typed)
    clearTimeout(timer.current)
    timer.current = setTimeout(() => onChange((lastSent.current = typed)), DEBOUNCE_MS)
  }
  const refresh = async () => {
    if (isRefreshing) return
    setIsRefreshing(true)
    // The flag is cleared after a rejection too, so the button doesn't stay blocked.
    await onRefresh().finally(() => setIsRefreshing(false))
  }

  return (
    <div className="flex items-center pr-2 pl-3">
      <Input
        aria-label={placeholder}
        placeholder={placeholder}
        autoComplete="off"
        value={text}
        onChange={(event) => type(event.target.value)}
        className="mr-1 h-7 min-w-0 px-2 text-xs text-ellipsis"
      />
      {children}
      <Hint text="Refresh">
        <Button variant="quiet" size="icon-sm" aria-label="Refresh" onClick={() => void refresh()}>
          <RefreshCw className={cn(isRefreshing && 'animate-spin')} />
        </Button>
      </Hint>
    </div>
  )
}
