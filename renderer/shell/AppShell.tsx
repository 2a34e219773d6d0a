import { useCommandHandler } from '@renderer/command'

import { useGoToSettings } from './navigation/useGoToSettings'
import { GlobalSearchDialog } from './search/GlobalSearchDialog'
import { Sidebar } from './sidebar/Sidebar'
import { AppShellTabBar } from './tabBar/AppShellTabBar'
import { TabContents } from './tabs/TabContents'
import { useConversationTabNames } from './tabs/useConversationTabNames'

/** The frame of the main window: places at the left, tabs above, the page. */
export function AppShell() {
  useCommandHandler('app.settings.open', useGoToSettings())
  useConversationTabNames()
  return (
    <div data-ui="app.shell" className="flex h-dvh bg-sidebar">
      <Sidebar />
      <div className="flex min-w-0 flex-1 flex-col">
        <AppShellTabBar />
        <TabContents />
      </div>
      <GlobalSearchDialog />
    </div>
  )
}
