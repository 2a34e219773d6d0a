import { isRecord } from '@shared/utils/isRecord'
import { GlobeIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { z } from 'zod'

import { Link } from '../../markdown/elements/Link'
import { sayActivity } from '../activity/verbs'
import { getText } from '../agent/fields'
import type { ToolResponse } from '../toolResponse'
import { SearchTool } from './SearchTool'

const resultsSchema = z.array(z.object({ id: z.string(), url: z.string(), title: z.string().optional() }))

export function MessageWebSearchTool({ toolResponse }: { toolResponse: ToolResponse }) {
  const { t } = useTranslation()
  const { arguments: args, response } = toolResponse
  const results = resultsSchema.safeParse(response).data
  return (
    <SearchTool
      toolResponse={toolResponse}
      icon={GlobeIcon}
      label={sayActivity(t, false, 'search', 'webSearch')}
      query={getText(args, 'query') ?? getProviderWebSearchTarget(response)}
      found={
        !results
          ? t('message.websearch.fetch_opaque')
          : results.length === 0
            ? t('message.websearch.fetch_empty')
            : t('message.websearch.fetch_complete', { count: results.length })
      }
    >
      {results && results.length > 0 && (
        <ul data-ui="chat.message-web-search-tool" className="flex flex-col gap-1 text-xs">
          {results.map(({ id, url, title }) => (
            <li key={id} className="flex min-w-0 items-baseline gap-3">
              <span className="min-w-0 flex-1 truncate">
                <Link href={url}>{title || url}</Link>
              </span>
              <span className="max-w-2/5 shrink-0 truncate text-foreground-tertiary">
                {URL.parse(url)?.hostname.replace(/^www\./, '')}
              </span>
            </li>
          ))}
        </ul>
      )}
    </SearchTool>
  )
}

/** What a search was about that a model's provider has made, whose results stay there. */
function getProviderWebSearchTarget(response: unknown): string {
  const action = isRecord(response) ? response['action'] : undefined
  switch (getText(action, 'type')) {
    case 'search':
      return getText(action, 'query') ?? ''
    case 'openPage':
      return getText(action, 'url') ?? ''
    case 'findInPage':
      return getText(action, 'pattern') || (getText(action, 'url') ?? '')
    default:
      return ''
  }
}
