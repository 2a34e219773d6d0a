import { type ReactNode, useEffect } from 'react'

import { CommandContextKeyProvider, CommandProvider } from '@renderer/command'
import { ErrorBoundaryCustomized } from '@renderer/components/error/ErrorBoundaryCustomized'
import { PopupHost, ToastHost } from '@renderer/components/kit'
import { useTopicAutoRenameSync } from '@renderer/hooks/topics'

import { useCustomCss } from '../theme/useCustomCss'
import { EditMenu } from './EditMenu'
import { useLanguageSync } from './useLanguageSync'
import { useZoomCommands } from './useZoomCommands'
import { removeBootSpinner } from './WindowFatalFallback'

/** What stands around the pages of a window, whatever they are. */
export function WindowShell({ children }: { children: ReactNode }) {
  return (
    <CommandContextKeyProvider>
      <CommandProvider>
        <WindowRuntime />
        <ErrorBoundaryCustomized>{children}</ErrorBoundaryCustomized>
        <EditMenu />
        <PopupHost />
        <ToastHost />
      </CommandProvider>
    </CommandContextKeyProvider>
  )
}

/** Works beside the pages and draws nothing. */
function WindowRuntime() {
  useLanguageSync()
  useCustomCss()
  useTopicAutoRenameSync()
  useZoomCommands()
  useEffect(removeBootSpinner, [])
  return null
}
