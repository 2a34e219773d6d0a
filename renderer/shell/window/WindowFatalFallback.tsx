import { useLayoutEffect } from 'react'

import { ErrorNotice } from '@renderer/components/error/ErrorNotice'

/** Fills a window whose content can't be drawn at all. */
export function WindowFatalFallback({ error }: { error: Error }) {
  useLayoutEffect(() => removeBootSpinner(), [])
  return (
    <div className="flex h-screen w-screen items-center justify-center" data-ui="ui.window-fatal-fallback">
      <ErrorNotice error={error} />
    </div>
  )
}

/** The sign of life that the page shows until there is something to see. */
export const removeBootSpinner = (): void => document.getElementById('spinner')?.remove()
