import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Spinner } from '@renderer/components/kit'
import { Markdown } from '@renderer/components/message/markdown/MarkdownCore'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'

/** What the package of the server says about itself. */
export function McpDescription({ searchKey }: { searchKey: string }) {
  const { t } = useTranslation()
  const query = { name: searchKey }
  const { data, error, refetch } = useIpcQuery('mcp.package.read_description', query)
  return (
    <section
      data-ui="settings.mcp-description"
      className="rounded-xl border bg-card px-4 py-3 text-sm select-text"
    >
      {error ? (
        <ReadFailure error={error} onRetry={refetch} className="" />
      ) : data === undefined ? (
        <Spinner text={t('common.loading')} />
      ) : (
        <Markdown id={`mcp-description-${searchKey}`} isFile>
          {data || t('settings.mcp.noDescriptionAvailable')}
        </Markdown>
      )}
    </section>
  )
}
