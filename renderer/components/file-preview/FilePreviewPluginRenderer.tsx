import { FileWarningIcon } from 'lucide-react'
import { lazy, Suspense, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ErrorBoundaryCustomized } from '@renderer/components/error'
import { EmptyState } from '@renderer/components/kit'
import { loggerService } from '@renderer/services/LoggerService'

import { FilePreviewLayout, FilePreviewLoading } from './layout'
import type { FilePreviewPlugin, FilePreviewPluginProps } from './plugins'

const logger = loggerService.withContext('FilePreview')

interface FilePreviewPluginRendererProps extends FilePreviewPluginProps {
  plugin: FilePreviewPlugin
}

/** Another file, another view and another refresh key all begin afresh. */
export const FilePreviewPluginRenderer = (props: FilePreviewPluginRendererProps) => (
  <PluginView key={`${props.plugin.id}:${props.filePath}:${props.refreshKey}`} {...props} />
)

function PluginView({ plugin, ...props }: FilePreviewPluginRendererProps) {
  const [View] = useState(() => lazy(plugin.load))
  return (
    <ErrorBoundaryCustomized
      fallbackComponent={PluginErrorFallback}
      onError={(error) => logger.error(`Failed to render file preview plugin: ${plugin.id}`, error)}
    >
      <Suspense fallback={<FilePreviewLoading />}>
        <View {...props} />
      </Suspense>
    </ErrorBoundaryCustomized>
  )
}

function PluginErrorFallback() {
  return (
    <FilePreviewLayout.Frame>
      <FilePreviewLayout.Content>
        <LoadError name="ui.file-preview-error.alert" />
      </FilePreviewLayout.Content>
    </FilePreviewLayout.Frame>
  )
}

interface LoadErrorProps {
  name: string
  title?: string
  description?: string
}

/** A file that is there, but can't be shown. */
export function LoadError({ name, title, description }: LoadErrorProps) {
  const { t } = useTranslation()
  return (
    <div data-ui={name} role="alert" className="flex h-full flex-1">
      <EmptyState
        icon={FileWarningIcon}
        title={title ?? t('file_preview.load_error.title')}
        description={description ?? t('file_preview.load_error.description')}
      />
    </div>
  )
}
