import type { MiniApp } from '@shared/data/miniApp'
import { PlusIcon, SlidersHorizontalIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Button, EmptyState, PageSidePanel, Scrollbar } from '@renderer/components/kit'
import { miniAppIdFromTabUrl, useMiniApps } from '@renderer/hooks/miniApps'
import { useTabSelfVisuals } from '@renderer/shell/navigation/useTabSelfVisuals'
import { PageFrame } from '@renderer/shell/page/PageFrame'
import { useRoutePath } from '@renderer/shell/tabs/useRoute'

import { MiniAppListPair } from './MiniAppListPair'
import { MiniAppTile } from './MiniAppTile'
import { MiniAppView } from './MiniAppView'
import { NewMiniAppPanel } from './NewMiniAppPanel'
import { useMiniAppVisibility } from './useMiniAppVisibility'

/** All mini apps, or the one that the tab's address names. */
export function MiniAppsPage() {
  const appId = miniAppIdFromTabUrl(useRoutePath())
  return appId ? <MiniAppView appId={decodeURIComponent(appId)} /> : <MiniAppList />
}

function MiniAppList() {
  const { t } = useTranslation()
  const { miniApps, isLoading, error, refetch } = useMiniApps()
  const [isArranging, setIsArranging] = useState(false)
  /** "new", or the app that is edited. */
  const [edited, setEdited] = useState<MiniApp | 'new'>()
  useTabSelfVisuals({ titleKey: 'title.apps' })

  return (
    <PageFrame>
      <div className="flex size-full flex-col">
        <div className="flex h-(--navbar-height) shrink-0 items-center gap-2 pr-3 pl-5">
          <h1 className="min-w-0 flex-1 truncate text-sm font-semibold">{t('title.apps')}</h1>
          <Button variant="outline" size="sm" onClick={() => setEdited('new')}>
            <PlusIcon aria-hidden size={14} />
            {t('settings.miniApps.custom.add')}
          </Button>
          <Button
            variant="ghost"
            size="icon-navbar"
            aria-label={t('settings.miniApps.group.display')}
            title={t('settings.miniApps.group.display')}
            onClick={() => setIsArranging(true)}
          >
            <SlidersHorizontalIcon aria-hidden size={16} />
          </Button>
        </div>
        {error ? (
          <ReadFailure error={error} onRetry={refetch} />
        ) : miniApps.length === 0 ? (
          !isLoading && <EmptyState title={t('miniApp.empty')} />
        ) : (
          <Scrollbar className="min-h-0 flex-1">
            <div className="mx-auto grid max-w-200 grid-cols-[repeat(auto-fill,minmax(6.5rem,1fr))] gap-x-3 gap-y-6 px-6 py-8">
              {miniApps.map((app) => (
                <MiniAppTile key={app.appId} app={app} onEdit={() => setEdited(app)} />
              ))}
            </div>
          </Scrollbar>
        )}
      </div>
      <PageSidePanel
        open={isArranging}
        onClose={() => setIsArranging(false)}
        title={t('title.apps')}
        contentClassName="sm:[--dialog-width:520px]"
      >
        <Arrangement />
      </PageSidePanel>
      {edited && (
        <NewMiniAppPanel app={edited === 'new' ? undefined : edited} onClose={() => setEdited(undefined)} />
      )}
    </PageFrame>
  )
}

const Arrangement = () => <MiniAppListPair {...useMiniAppVisibility()} />
