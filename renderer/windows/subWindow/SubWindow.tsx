import type { SubWindowInitData } from '@shared/ipc/window'
import { useEffect } from 'react'

import { useCommandHandler } from '@renderer/command'
import { openSettingsTab } from '@renderer/shell/navigation/openSettingsTab'
import { recoverUnsaved } from '@renderer/shell/notices/recoverUnsaved'
import { useAppUpdateHandler } from '@renderer/shell/notices/useAppUpdateHandler'
import { TabContents } from '@renderer/shell/tabs/TabContents'
import { useTabs } from '@renderer/shell/tabs/TabsProvider'
import { useWindowInitData } from '@renderer/shell/window/useWindowInitData'
import { useWindowTitle } from '@renderer/shell/window/useWindowTitle'
import { WindowFrameContext } from '@renderer/shell/window/WindowFrame'

import { TitleBar } from './TitleBar'

const WINDOW_FRAME = { mode: 'window' } as const

/** One tab in a window of its own. */
export function SubWindow() {
  const initData = useWindowInitData<SubWindowInitData>()
  const { tabs, activeTabId, openTab } = useTabs()
  useCommandHandler('app.settings.open', () => openSettingsTab())
  useAppUpdateHandler()
  useEffect(recoverUnsaved, [])

  const hasTab = tabs.length > 0
  useEffect(() => {
    if (!initData || hasTab) return
    const { tabId: id, url, ...options } = initData
    openTab(url, { ...options, id, forceNew: true })
  }, [initData, hasTab, openTab])

  const tab = tabs.find(({ id }) => id === activeTabId) ?? tabs[0]
  useWindowTitle(tab?.title)

  return (
    <WindowFrameContext value={WINDOW_FRAME}>
      <div data-ui="app.detached-window" className="flex h-dvh flex-col bg-sidebar">
        {tab && <TitleBar tab={tab} />}
        <TabContents />
      </div>
    </WindowFrameContext>
  )
}
