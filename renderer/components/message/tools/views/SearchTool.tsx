import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Spinner } from '@renderer/components/kit'
import { formatErrorMessage } from '@renderer/services/errors'

import { ToolDisclosure } from '../pieces/ToolDisclosure'
import { ToolHeaderLine } from '../pieces/ToolHeader'
import { ToolStatusIndicator } from '../pieces/ToolStatusIndicator'
import { toText } from '../toolOutputs'
import { hasFailed, isActiveStatus, type ToolResponse } from '../toolResponse'

interface SearchToolProps {
  toolResponse: ToolResponse
  icon: LucideIcon
  /** What has been done: "Searched the web". */
  label: string
  query: string
  /** "3 results" */
  found: string
  /** The results; absent when there are none. */
  children: ReactNode
}

/** What a service has answered, such as "HTTP 401" and some JSON, is explained; the rest are words of ours. */
const explainFailure = (message: string): string =>
  formatErrorMessage({ message, kind: / HTTP \d{3}\b/.test(message) ? 'service' : 'other' })

/** A search: what for, how much there was, and when opened what that is. */
export function SearchTool({ toolResponse, icon: Icon, label, query, found, children }: SearchToolProps) {
  const { t } = useTranslation()
  const { status, response, toolCallId } = toolResponse
  if (isActiveStatus(status)) {
    return (
      <div className="flex min-h-6 items-center text-sm">
        <Spinner text={t('message.searching', { query })} className="min-w-0 gap-2.5 [&>span]:truncate" />
      </div>
    )
  }
  const hasError = hasFailed(toolResponse)
  const isDone = status === 'done' && !hasError
  return (
    <ToolDisclosure
      id={`tool:${toolCallId}`}
      label={
        <ToolHeaderLine
          icon={<Icon size={15} aria-hidden />}
          label={label}
          description={query}
          stats={isDone && found}
        />
      }
      trailing={!isDone && <ToolStatusIndicator status={status} hasError={hasError} />}
    >
      {hasError ? (
        <p className="text-xs wrap-anywhere text-muted-foreground select-text">
          {explainFailure(toText(response))}
        </p>
      ) : isDone ? (
        children
      ) : undefined}
    </ToolDisclosure>
  )
}
