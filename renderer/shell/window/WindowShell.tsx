import type { ReactNode } from 'react'

import { CommandContextKeyProvider, CommandProvider } from '@renderer/command'
import { ErrorBoundaryCustomized } from '@renderer/components/error/ErrorBoundaryCustomized'
import { PopupHost, ToastHost } from '@renderer/components/kit'
import { useTopicAutoRenameSync } from '@renderer/hooks/topics'

import { useCustomCss } from '../theme/useCustomCss'
import { useLanguageSync } from './useLanguageSync'

/** What stands around the pages of a window, whatever they are. */
export function WindowShell({ children }: { children: ReactNode }) {
  return (
    <CommandContextKeyProvider>
      <CommandProvider>
        <WindowRuntime />
        <ErrorBoundaryCustomized>{children}</ErrorBoundaryCustomized>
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
  return null
}
