import '@renderer/styles/index.css'
import '@renderer/services/emojiFont'

import { type ReactNode, StrictMode, Suspense } from 'react'
import { createRoot } from 'react-dom/client'

import { ErrorBoundaryCustomized } from '@renderer/components/error/ErrorBoundaryCustomized'
import { HEARD_MARK } from '@renderer/components/kit/layers'
import { CodeStyleProvider } from '@renderer/components/message/code/CodeStyleProvider'
import { IS_DEV } from '@renderer/services/LoggerService'

import { ThemeProvider } from '../theme/ThemeProvider'
import { type PrepareOptions, prepareWindow } from './prepareWindow'
import { WindowFatalFallback } from './WindowFatalFallback'

/**
 * Starts a window's page: warms up what the first drawing needs, then draws the content with the user's theme.
 *
 *     await openWindow(<SubWindow />, { preference: 'all' })
 */
export async function openWindow(content: ReactNode, options: PrepareOptions): Promise<void> {
  await prepareWindow(options)
  const window = (
    <ErrorBoundaryCustomized fallbackComponent={WindowFatalFallback}>
      <ThemeProvider>
        <CodeStyleProvider>
          <Suspense>{content}</Suspense>
        </CodeStyleProvider>
      </ThemeProvider>
    </ErrorBoundaryCustomized>
  )
  const root = document.getElementById('root')!
  for (const [name, value] of Object.entries(HEARD_MARK)) root.setAttribute(name, value)
  createRoot(root).render(IS_DEV ? <StrictMode>{window}</StrictMode> : window)
}
