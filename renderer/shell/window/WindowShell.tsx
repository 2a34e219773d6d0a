import { type ComponentProps, type ReactNode, useEffect } from 'react'

import { CommandContextKeyProvider, CommandProvider } from '@renderer/command'
import { ErrorBoundaryCustomized } from '@renderer/components/error/ErrorBoundaryCustomized'
import { PopupHost, ToastHost } from '@renderer/components/kit'

import { TabsProvider } from '../tabs/TabsProvider'
import { EditMenu } from './EditMenu'
import { useWindowRuntime } from './useWindowRuntime'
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
  useWindowRuntime()
  useEffect(removeBootSpinner, [])
  return null
}
