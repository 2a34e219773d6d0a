import { type ReactNode, Suspense, useState } from 'react'

/** Loads what it holds with the first opening, and keeps it, so that a dialog can fade out. */
export function OpenedOnce({ open, children }: { open: boolean; children: ReactNode }) {
  const [hasOpened, setHasOpened] = useState(open)
  if (open && !hasOpened) setHasOpened(true)
  return hasOpened ? <Suspense>{children}</Suspense> : null
}
