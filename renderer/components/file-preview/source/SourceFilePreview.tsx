import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, EmptyState, SegmentedControl } from '@renderer/components/kit'
import { CodeViewer } from '@renderer/components/message/code/CodeViewer'
import { loggerService } from '@renderer/services/LoggerService'

import { LoadError } from '../FilePreviewPluginRenderer'
import { FilePreviewLayout, PreviewLoading } from '../layout'
import type { FilePreviewPluginProps } from '../plugins'
import { FilePreviewToolbar } from '../toolbar'
import { useLoaded } from '../useLoaded'

const logger = loggerService.withContext('SourceFilePreview')

type Mode = 'preview' | 'source'

interface SourceFilePreviewProps extends FilePreviewPluginProps {
  /** Names the views and their texts. */
  kind: 'html' | 'markdown'
  maxMebibytes: number
  /** Draws what the text stands for. */
  children: (text: string) => ReactNode
}

const NAMES = { html: 'HTML', markdown: 'Markdown' }

/** A text that is written to be seen as something else: both can be looked at. */
export function SourceFilePreview({
  kind,
  maxMebibytes,
  children: draw,
  filePath,
  metadata,
  refreshKey,
  type,
}: SourceFilePreviewProps) {
  const { t } = useTranslation()
  const [chosen, setMode] = useState<Mode>('preview')
  const mode = type === 'artifact' ? 'preview' : chosen
  const isTooLarge = metadata.size > maxMebibytes * 1024 * 1024

  const loaded = useLoaded(`${filePath}\0${metadata.size}\0${refreshKey}`, async () => {
    if (isTooLarge) return ''
    try {
      return await window.api.fs.readText(filePath)
    } catch (error) {
      logger.error(`Failed to read ${NAMES[kind]} preview: ${filePath}`, error)
      throw error
    }
  })

  const show = () => {
    if (isTooLarge) {
      return (
        <LoadError
          name={`ui.${kind}-preview-too-large.alert`}
          title={t(`file_preview.${kind}.too_large.title`)}
          description={t(`file_preview.${kind}.too_large.description`, { limit: maxMebibytes })}
        />
      )
    }
    if (loaded.status === 'loading') return <PreviewLoading name={`ui.${kind}-preview-loading.status`} />
    if (loaded.status === 'error') {
      return (
        <LoadError
          name={`ui.${kind}-preview-error.alert`}
          title={t(`file_preview.${kind}.read_error.title`)}
        />
      )
    }
    if (mode === 'source') return <CodeViewer value={loaded.value} language={kind} wrapped height="100%" />
    if (!loaded.value.trim()) return <EmptyState title={t('file_preview.empty')} />
    return draw(loaded.value)
  }

  return (
    <FilePreviewLayout.Frame>
      {type === 'file' && (
        <FilePreviewToolbar aria-label={t('preview.label')}>
          <SegmentedControl
            size="sm"
            aria-label={t(`file_preview.${kind}.mode.label`)}
            options={(['preview', 'source'] as const).map((value) => ({
              value,
              label: t(`file_preview.${kind}.mode.${value}`),
            }))}
            value={mode}
            disabled={loaded.status !== 'ready' || isTooLarge}
            onValueChange={setMode}
          />
        </FilePreviewToolbar>
      )}
      <FilePreviewLayout.Content
        data-ui={`ui.${kind}-preview-content`}
        // Web pages and source scroll by themselves, up to the edge.
        className={cn((kind === 'html' || mode === 'source') && 'overflow-hidden [scrollbar-gutter:auto]')}
      >
        {show()}
      </FilePreviewLayout.Content>
    </FilePreviewLayout.Frame>
  )
}
