import type { MovedTab } from '@shared/ipc/window'
import { PinIcon } from 'lucide-react'
import { type ComponentProps, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { BackToMainWindowIcon, cn, NavbarHeader, NavbarIcon, Tooltip } from '@renderer/components/kit'
import { getFileEditSessions, storeLast } from '@renderer/hooks/fileEdit'
import { ipcApi } from '@renderer/services/ipcApi'
import { keepShownPlaces } from '@renderer/services/lastPlaces'
import { loggerService } from '@renderer/services/LoggerService'
import { TabIcon } from '@renderer/shell/tabs/TabIcon'
import { useTabActions } from '@renderer/shell/tabs/TabsProvider'

const logger = loggerService.withContext('SubWindow')

/** The window stays on top when its page is loaded again, so the page must know. */
const PINNED = 'isPinned'

/** Names the tab, keeps its window above the others and moves it back into the main window. */
export function TitleBar({ tab }: { tab: MovedTab }) {
  const { t } = useTranslation()
  const tabs = useTabActions()
  const [isPinned, setIsPinned] = useState(() => PINNED in sessionStorage)

  const togglePin = async () => {
    try {
      // Not every desktop can do it.
      if (!(await ipcApi.request('window.sub.set_always_on_top', !isPinned))) return
      setIsPinned(!isPinned)
      if (isPinned) sessionStorage.removeItem(PINNED)
      else sessionStorage.setItem(PINNED, 'true')
    } catch (error) {
      logger.error('Failed to keep the window on top', error)
    }
  }
  /** The window is gone before the second press of a double click has an answer. */
  const isGoing = useRef(false)
  const goBack = async () => {
    if (isGoing.current) return
    isGoing.current = true
    try {
      const mayGo = (await tabs?.mayDrop(tab.id)) && (await areTextsStored())
      keepShownPlaces()
      if (mayGo) return await ipcApi.request('tab.attach', tab)
    } catch (error) {
      logger.error('Back to main window failed', error)
    }
    isGoing.current = false
  }

  return (
    <NavbarHeader className="flex-none gap-1 pr-2 pl-4">
      <div data-ui="app.sub-window-title" className="flex min-w-0 flex-1 items-center gap-2">
        <TabIcon tab={tab} size={16} />
        <span dir="auto" className="min-w-0 truncate text-[13px] font-medium">
          {tab.title}
        </span>
      </div>
      <BarButton
        label={t(isPinned ? 'subWindow.unpin' : 'subWindow.pin')}
        aria-pressed={isPinned}
        className={cn(isPinned && 'text-primary hover:text-primary')}
        onClick={() => void togglePin()}
      >
        <PinIcon aria-hidden className={cn(isPinned && 'fill-current')} />
      </BarButton>
      <BarButton label={t('subWindow.back_to_main')} onClick={goBack}>
        <BackToMainWindowIcon aria-hidden />
      </BarButton>
    </NavbarHeader>
  )
}

/** The main window reads the file at once. Where its text can't be stored at all, the person has been told. */
async function areTextsStored(): Promise<boolean> {
  const sessions = getFileEditSessions()
  for (const session of sessions) {
    await session.save()
    await storeLast(session)
  }
  return !sessions.some((session) => session.getState().isDirty)
}

function BarButton({ label, ...rest }: ComponentProps<typeof NavbarIcon> & { label: string }) {
  return (
    <Tooltip content={label} placement="bottom" delay={400}>
      <NavbarIcon aria-label={label} {...rest} />
    </Tooltip>
  )
}
