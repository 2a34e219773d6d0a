import { type ComponentProps, type ReactNode, useEffect } from 'react'

import { CommandContextKeyProvider, CommandProvider } from '@renderer/command'
import { ErrorBoundaryCustomized } from '@renderer/components/error/ErrorBoundaryCustomized'
import { PopupHost, ToastHost } from '@renderer/components/kit'
import { useTopicAutoRenameSync } from '@renderer/hooks/topics'

import { TabsProvider } from '../tabs/TabsProvider'
import { useCustomCss } from '../theme/useCustomCss'
import { EditMenu } from './EditMenu'
import { useLanguageSync } from './useLanguageSync'
import { useZoomCommands } from './useZoomCommands'
import { removeBootSpinner } from './WindowFatalFallback'

interface WindowShellProps {
  /** For windows that show pages in tabs. */
  tabs?: Omit<ComponentProps<typeof TabsProvider>, 'children'>
  children: ReactNode
}

/** What stands around the pages of a window, whatever they are. */
export function WindowShell({ tabs, children }: WindowShellProps) {
  const content = (
    <>
      <WindowRuntime />
      <ErrorBoundaryCustomized>{children}</ErrorBoundaryCustomized>
      <EditMenu />
      <PopupHost />
      <ToastHost />
    </>
  )
  return (
    <CommandContextKeyProvider>
      <CommandProvider>{tabs ? <TabsProvider {...tabs}>{content}</TabsProvider> : content}</CommandProvider>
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
