import type { ErrorComponentProps } from '@tanstack/react-router'
import { useTranslation } from 'react-i18next'

import { Alert, Button, EmptyState } from '@renderer/components/kit'
import { formatErrorDetails } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'

import { PageFrame } from '../page/PageFrame'
import { LAUNCHPAD_ROUTE_PATH } from './tabList'
import { useTabNavigate } from './useRoute'

/** Fills a tab whose page can't be drawn; the other tabs go on. */
export function RouteErrorFallback({ error, reset }: ErrorComponentProps) {
  const { t } = useTranslation()
  return (
    <div
      data-ui="app.route-error-fallback"
      className="flex size-full flex-col items-center justify-center gap-3 p-6"
    >
      <Alert
        type="error"
        showIcon
        message={t('error.boundary.default.message')}
        description={formatErrorDetails(error)}
        className="max-w-xl"
      />
      <div className="flex gap-2">
        <Button size="sm" variant="outline" onClick={reset}>
          {t('common.retry')}
        </Button>
        <Button size="sm" onClick={() => void ipcApi.request('window.main.reload')}>
          {t('error.boundary.default.reload')}
        </Button>
      </div>
    </div>
  )
}

/** Stands in a tab whose page this version doesn't have. */
export function RouteMissing() {
  const { t } = useTranslation()
  const navigate = useTabNavigate()
  return (
    <PageFrame className="flex">
      <EmptyState
        title={t('tab.page_missing')}
        actionLabel={t('title.launchpad')}
        onAction={() => navigate(LAUNCHPAD_ROUTE_PATH, { replace: true })}
      />
    </PageFrame>
  )
}
