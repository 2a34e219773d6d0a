import { useEffect } from 'react'

import { CommandContextKeyProvider, CommandProvider } from '@renderer/command'
import { ErrorBoundaryCustomized } from '@renderer/components/error/ErrorBoundaryCustomized'
import { PopupHost, ToastHost } from '@renderer/components/kit'
import { useTopicAutoRenameSync } from '@renderer/hooks/topics'
import { useCustomCss } from '@renderer/shell/theme/useCustomCss'
import { useLanguageSync } from '@renderer/shell/window/useLanguageSync'
import { removeBootSpinner } from '@renderer/shell/window/WindowFatalFallback'

import { MainPage } from './MainPage'

/** What stands around the pages of the main window, whatever they are. */
export function MainWindow() {
  return (
    <CommandContextKeyProvider>
      <CommandProvider>
        <MainWindowRuntime />
        <ErrorBoundaryCustomized>
          <MainPage />
        </ErrorBoundaryCustomized>
        <PopupHost />
        <ToastHost />
      </CommandProvider>
    </CommandContextKeyProvider>
  )
}

/** Works beside the pages and draws nothing. */
function MainWindowRuntime() {
  useLanguageSync()
  useCustomCss()
  useTopicAutoRenameSync()
  useEffect(() => {
    removeBootSpinner()
    // oxlint-disable-next-line no-console -- begun by the page itself, before any script had loaded.
    console.timeEnd('init')
  }, [])
  return null
}
