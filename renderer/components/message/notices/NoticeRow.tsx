import { TriangleAlertIcon } from 'lucide-react'
import type { ReactNode } from 'react'

/** Something went less well than the answer beside it lets one think. */
export const NoticeRow = ({ children }: { children: ReactNode }) => (
  <div
    role="note"
    data-ui="chat.notice-row"
    className="flex min-h-6 items-center gap-2 text-xs text-muted-foreground"
  >
    <TriangleAlertIcon size={12} aria-hidden className="shrink-0 text-warning" />
    <span className="min-w-0 break-words">{children}</span>
  </div>
)
