import type { AgentSession } from '@shared/data/agent'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'

import { ContextUsageSummary } from '../ContextUsageSummary'
import { Section, StatusHighlights, StatusIcon, type StatusProps, useSessionStatus } from './StatusHighlights'

/** What the agent has to do, who works for it, what it has written, and how much it can still keep in mind. */
export function StatusPanel({ session: { id } }: { session: AgentSession }) {
  return <Status sessionId={id} status={useSessionStatus(id)} />
}

/** Stands apart: around it everything changes with each word. */
const Status = memo(function Status({ sessionId, status }: StatusProps) {
  const { t } = useTranslation()
  const { todos, runs, files } = status
  const completed = todos.filter((todo) => todo.status === 'completed').length
  return (
    <StatusHighlights
      data-ui="agents.agent-status-right-panel"
      className="px-4 pb-4"
      sessionId={sessionId}
      status={status}
      isEmpty={todos.length + runs.length + files.length === 0}
    >
      {todos.length > 0 && (
        <Section
          title={t('agent.right_pane.status.tasks')}
          aside={t('agent.right_pane.status.task_count', { completed, total: todos.length })}
        >
          {todos.map(({ id, title, activeText, status: state }) => (
            <li key={id} className="flex items-start gap-2">
              <StatusIcon status={state} />
              <span
                className={cn(
                  'min-w-0 break-words',
                  state === 'completed' && 'text-muted-foreground line-through',
                )}
              >
                {(state === 'in_progress' && activeText) || title}
              </span>
            </li>
          ))}
        </Section>
      )}
      <ContextUsageSummary sessionId={sessionId} hasBreakdown />
    </StatusHighlights>
  )
})
