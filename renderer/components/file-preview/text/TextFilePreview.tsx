import { useTranslation } from 'react-i18next'

import { EmptyState } from '@renderer/components/kit'
import { CodeViewer } from '@renderer/components/message/code/CodeViewer'
import { loggerService } from '@renderer/services/LoggerService'

import { LoadError } from '../FilePreviewPluginRenderer'
import { FilePreviewLayout, PreviewLoading } from '../layout'
import type { FilePreviewPluginProps } from '../plugins'
import { useLoaded } from '../useLoaded'
import { languageOf } from './languageOf'
import { decodeBeginning, readBeginning } from './readBeginning'

const logger = loggerService.withContext('TextFilePreview')

const MAX_MEBIBYTES = 2
const MAX_BYTES = MAX_MEBIBYTES * 1024 * 1024

/** Code, tables, logs and every other text, up to the point where nobody reads on. */
export default function TextFilePreview({ filePath, metadata, refreshKey }: FilePreviewPluginProps) {
  const { t } = useTranslation()
  const isCut = metadata.size > MAX_BYTES
  const loaded = useLoaded(`${filePath}\0${metadata.size}\0${refreshKey}`, async () => {
    try {
      if (!isCut) return await window.api.fs.readText(filePath)
      return await decodeBeginning(await readBeginning(filePath, MAX_BYTES))
    } catch (error) {
      logger.error(`Failed to read text preview: ${filePath}`, error)
      throw error
    }
  })
  const show = () => {
    if (loaded.status === 'loading') return <PreviewLoading name="ui.text-preview-loading.status" />
    if (loaded.status === 'error') return <LoadError name="ui.text-preview-error.alert" />
    if (!loaded.value.trim()) return <EmptyState title={t('file_preview.empty')} />
    return (
      <CodeViewer
        value={loaded.value}
        language={languageOf(filePath)}
        wrapped
        height="100%"
        options={{ lineNumbers: true }}
      />
    )
  }
  return (
    <FilePreviewLayout.Frame>
      {isCut && (
        <p role="status" className="shrink-0 border-b px-4 py-2 text-xs text-muted-foreground">
          {t('file_preview.text.cut', { limit: MAX_MEBIBYTES })}
        </p>
      )}
      <FilePreviewLayout.Content className="overflow-hidden [scrollbar-gutter:auto]">
        {show()}
      </FilePreviewLayout.Content>
    </FilePreviewLayout.Frame>
  )
}
