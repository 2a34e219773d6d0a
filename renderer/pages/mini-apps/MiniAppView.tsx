import { ExternalLinkIcon } from 'lucide-react'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, EmptyState } from '@renderer/components/kit'
import { useMiniApps, useWebview, type Webview } from '@renderer/hooks/miniApps'
import { keepMiniAppAlive } from '@renderer/shell/miniApps/keepAlive'
import { transientOf } from '@renderer/shell/miniApps/useMiniAppPopup'
import { useTabSelfVisuals } from '@renderer/shell/navigation/useTabSelfVisuals'
import { PageFrame } from '@renderer/shell/page/PageFrame'
import { seeThrough } from '@renderer/shell/tabs/TabPage'
import { useCurrentTab } from '@renderer/shell/tabs/TabsProvider'

import { nameOf } from './miniAppName'
import { MinimalToolbar } from './MinimalToolbar'
import { askSite, openSiteWindow } from './siteWindow'
import { WebviewSearch } from './WebviewSearch'

/** One mini app. Its site lies behind the page, which leaves room for it below the toolbar. */
export function MiniAppView({ appId }: { appId: string }) {
  const { t } = useTranslation()
  const tab = useCurrentTab()
  const { miniApps, disabled, isLoading } = useMiniApps()
  const app = [...miniApps, ...disabled].find((one) => one.appId === appId) ?? (tab && transientOf(tab))
  const webview = useWebview(appId)
  const name = app ? nameOf(app, t) : t('title.apps')
  const icon = (app && 'logoSrc' in app && app.logoSrc) || app?.logo
  useTabSelfVisuals({ title: name, icon, preserveVisuals: !app })

  const url = app?.url
  const pinnedIds = miniApps
    .filter(({ status }) => status === 'pinned')
    .map((pinned) => pinned.appId)
    .join('\n')
  // Also each time that the tab is shown again: the apps that nobody looks at rest first.
  useEffect(() => {
    if (url) keepMiniAppAlive({ appId, url }, pinnedIds.split('\n'))
  }, [appId, url, pinnedIds])

  if (!app) return <PageFrame>{!isLoading && <EmptyState title={t('miniApp.missing')} />}</PageFrame>
  if (webview?.needsWindow) {
    return (
      <PageFrame>
        <EmptyState
          title={t('miniApp.needs_window.title', { name })}
          description={t('miniApp.needs_window.description')}
        />
        <Button className="mx-auto flex" onClick={() => openSiteWindow(app.url)}>
          <ExternalLinkIcon aria-hidden />
          {t('miniApp.needs_window.open')}
        </Button>
      </PageFrame>
    )
  }
  return (
    <PageFrame className="bg-transparent">
      <div ref={seeThrough} className="size-full">
        {/* A site that begins anew has forgotten where its links go. */}
        <MinimalToolbar key={webview?.id} app={app} webview={webview} />
        <WebviewSearch appId={appId} webview={webview} />
        {webview?.hasFailed && <Unreachable name={name} webview={webview} />}
      </div>
    </PageFrame>
  )
}

function Unreachable({ name, webview }: { name: string; webview: Webview }) {
  const { t } = useTranslation()
  return (
    <div
      role="alert"
      className="pointer-events-auto absolute inset-x-0 top-[35px] bottom-0 flex flex-col items-center justify-center bg-background"
    >
      <EmptyState
        title={t('miniApp.unreachable.title', { name })}
        description={t('miniApp.unreachable.description')}
        actionLabel={t('common.retry')}
        onAction={webview.retry ?? (() => askSite({ webviewId: webview.id, to: 'reload' }))}
      />
    </div>
  )
}
