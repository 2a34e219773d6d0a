import { nameOfPath } from '@shared/utils/nameOfPath'

import { useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, toast } from '@renderer/components/kit'
import { WebviewContainer } from '@renderer/components/mini-app'
import { getWebviewLoaded, miniAppIdFromTabUrl, setWebviewLoaded, webviews } from '@renderer/hooks/miniApps'
import { useCache } from '@renderer/hooks/useCache'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { loggerService } from '@renderer/services/LoggerService'

import { useTabs } from '../tabs/TabsProvider'
import { useWindowFrame } from '../window/WindowFrame'
import { dropMiniApps } from './keepAlive'

const logger = loggerService.withContext('MiniAppTabsPool')

/** Keys that a site doesn't get, and that mean something only while it is shown. */
const KEYS_OF_SITE = ['f', 'p', 's', 'enter', 'escape']
const KEY_NAMES: Record<string, string> = { tab: 'Tab' }

/**
 * The sites of the mini apps that were seen last, behind the tabs: they go on where they are while another tab is
 * looked at. The page of a mini app leaves room for its site.
 */
export function MiniAppTabsPool() {
  const { tabs, activeTabId } = useTabs()
  const { mode } = useWindowFrame()
  const { t } = useTranslation()
  const pool = useRef<HTMLDivElement>(null)
  const [alive] = useCache('mini_app.keep_alive')
  const activeUrl = tabs.find(({ id }) => id === activeTabId)?.url ?? ''
  const shownId = decodeId(activeUrl)

  // A frame that moves among its neighbours would load anew.
  const apps = useMemo(() => alive.toSorted((a, b) => (a.appId < b.appId ? -1 : 1)), [alive])

  const openIds = tabs.map(({ url }) => decodeId(url)).join('\n')
  useEffect(() => {
    const ids = openIds.split('\n')
    dropMiniApps(({ appId }) => !ids.includes(appId))
  }, [openIds])

  useEffect(() => {
    const { activeElement } = document
    // The keyboard would stay with a site that has just been hidden.
    if (
      activeElement instanceof HTMLIFrameElement &&
      !activeElement.checkVisibility({ visibilityProperty: true })
    ) {
      activeElement.blur()
      window.focus()
    }
    // Who goes through the tab bar by keyboard stays there.
    if (shownId && !activeElement?.matches('[role=tab]:focus-visible'))
      pool.current?.querySelector<HTMLElement>('[data-shown] iframe')?.focus({ preventScroll: true })
  }, [shownId])

  useIpcOn('webview.downloaded', (file) => {
    toast.success({
      title: t('miniApp.downloaded', { name: nameOfPath(file) }),
      description: t('miniApp.downloaded_where'),
    })
  })
  useIpcOn('webview.search_hotkey_pressed', ({ webviewId, key, control, meta, shift, alt }) => {
    if (KEYS_OF_SITE.includes(key) || !shownId || webviews.get(shownId)?.id !== webviewId) return
    // As if the page around had the focus: tabs and commands have their keys everywhere.
    const keys = {
      ctrlKey: control,
      metaKey: meta,
      shiftKey: shift,
      altKey: alt,
      bubbles: true,
      cancelable: true,
    }
    window.dispatchEvent(new KeyboardEvent('keydown', { key: KEY_NAMES[key] ?? key, ...keys }))
  })

  return (
    <div
      ref={pool}
      data-ui="ui.mini-app-tabs-pool"
      data-mini-app-tabs-pool
      aria-hidden={!shownId}
      className={cn(
        'pointer-events-none absolute inset-x-0 top-9 overflow-hidden',
        mode === 'window' ? 'bottom-0' : 'bottom-[7px] left-px',
        !shownId && 'invisible',
      )}
    >
      {apps.map(({ appId, url }) => (
        <div
          key={appId}
          data-shown={appId === shownId || undefined}
          className={cn('absolute inset-0', appId === shownId ? 'pointer-events-auto' : 'hidden')}
        >
          <WebviewContainer
            // Who has changed the address of an app wants to see what is there.
            key={url}
            appid={appId}
            url={url}
            onLoad={() => {
              if (!getWebviewLoaded(appId)) setWebviewLoaded(appId, true)
              logger.debug(`TabPool webview loaded: ${appId}`)
            }}
            onNavigate={(_, to) => logger.debug(`TabPool webview navigate: ${appId} -> ${to}`)}
          />
        </div>
      ))}
    </div>
  )
}

const decodeId = (url: string): string => decodeURIComponent(miniAppIdFromTabUrl(url.split('?', 1)[0]!) ?? '')
