import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Spinner } from '@renderer/components/kit'
import { Markdown } from '@renderer/components/message/markdown/MarkdownCore'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('McpDescription')

/** What the package of the server says about itself. */
export function McpDescription({ searchKey }: { searchKey: string }) {
  const { t } = useTranslation()
  const [found, setFound] = useState<{ searchKey: string; text: string }>()
  useEffect(() => {
    let isCurrent = true
    ipcApi
      .request('mcp.package.read_description', { name: searchKey })
      .catch((error: unknown) => {
        logger.warn('Failed to read the description of a package', error)
        return null
      })
      .then((text) => isCurrent && setFound({ searchKey, text: text ?? '' }))
    return () => void (isCurrent = false)
  }, [searchKey])

  const isLoading = found?.searchKey !== searchKey
  return (
    <section
      data-ui="settings.mcp-description"
      className="rounded-xl border bg-card px-4 py-3 text-sm select-text"
    >
      {isLoading ? (
        <Spinner text={t('common.loading')} />
      ) : (
        <Markdown id={`mcp-description-${searchKey}`}>
          {found.text || t('settings.mcp.noDescriptionAvailable')}
        </Markdown>
      )}
    </section>
  )
}
