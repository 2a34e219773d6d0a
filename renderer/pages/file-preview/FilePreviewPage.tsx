import { FileXIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { FilePreview, getFilePreviewFileName } from '@renderer/components/file-preview'
import { EmptyState } from '@renderer/components/kit'
import { getFilePreviewRefreshKey } from '@renderer/shell/navigation/useOpenFilePreview'
import { useTabSelfVisuals } from '@renderer/shell/navigation/useTabSelfVisuals'
import { PageFrame } from '@renderer/shell/page/PageFrame'
import type { RouteSearch } from '@renderer/shell/tabs/routes'
import { useCurrentTab } from '@renderer/shell/tabs/TabsProvider'
import { useRouteSearch } from '@renderer/shell/tabs/useRoute'

const parsePath = ({ path }: RouteSearch) => (typeof path === 'string' ? path : '')

/** One file in a tab of its own: `openRoute('/app/file-preview', { path })`. */
export function FilePreviewRoute() {
  return (
    <PageFrame>
      <FilePreviewPage filePath={useRouteSearch(parsePath)} />
    </PageFrame>
  )
}

export function FilePreviewPage({ filePath }: { filePath: string }) {
  const { t } = useTranslation()
  const tab = useCurrentTab()
  // Who opens a kept file names the tab: on the disk it has only a number.
  const isNamed = tab !== undefined && tab.title !== t('common.preview')
  useTabSelfVisuals({
    title: getFilePreviewFileName(filePath),
    titleKey: 'common.preview',
    preserveVisuals: isNamed,
  })
  if (filePath)
    return (
      <FilePreview
        filePath={filePath}
        fileName={isNamed ? tab.title : undefined}
        refreshKey={getFilePreviewRefreshKey(tab?.metadata)}
      />
    )
  return (
    <div data-ui="file-preview.page" className="flex size-full">
      <EmptyState
        icon={FileXIcon}
        title={t('file_preview.invalid_path.title')}
        description={t('file_preview.invalid_path.description')}
      />
    </div>
  )
}
