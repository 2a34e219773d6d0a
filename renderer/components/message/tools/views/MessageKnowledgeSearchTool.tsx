import { BookOpenIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { z } from 'zod'

import { sayActivity } from '../activity/verbs'
import { getText } from '../agent/fields'
import type { ToolResponse } from '../toolResponse'
import { SearchTool } from './SearchTool'

const resultsSchema = z.array(z.object({ id: z.string(), content: z.string() }))

export function MessageKnowledgeSearchTool({ toolResponse }: { toolResponse: ToolResponse }) {
  const { t } = useTranslation()
  const results = resultsSchema.safeParse(toolResponse.response).data ?? []
  return (
    <SearchTool
      toolResponse={toolResponse}
      icon={BookOpenIcon}
      label={sayActivity(t, false, 'search', 'documentFiles')}
      query={getText(toolResponse.arguments, 'query') ?? ''}
      found={t('message.websearch.fetch_complete', { count: results.length })}
    >
      {results.length > 0 && (
        <ul data-ui="chat.message-knowledge-search-tool" className="flex flex-col gap-1 text-xs">
          {results.map(({ id, content }) => (
            <li key={id} className="flex gap-2">
              <span className="shrink-0 text-foreground-tertiary">{id}</span>
              <span className="truncate" title={content.slice(0, 500)}>
                {content}
              </span>
            </li>
          ))}
        </ul>
      )}
    </SearchTool>
  )
}
