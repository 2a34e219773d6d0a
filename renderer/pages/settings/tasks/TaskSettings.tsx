import type { AgentTask } from '@shared/data/agentTask'
import { ChevronRightIcon, PencilIcon, PlayIcon, PlusIcon, Trash2Icon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import {
  Button,
  cn,
  EmptyState,
  IconButton,
  onFirstClick,
  popup,
  Switch,
  toast,
} from '@renderer/components/kit'
import { previewMarkdown } from '@renderer/components/message/markdown/source/markdownToPlainText'
import { formatElapsed } from '@renderer/components/message/parts/elapsed'
import { SettingsContentColumn } from '@renderer/components/settings'
import { useAgents } from '@renderer/hooks/agents'
import { useInvalidateCache, usePaginatedQuery, useQuery } from '@renderer/hooks/dataApi'
import { formatMomentShort, labelled } from '@renderer/i18n/formats'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { openRoute } from '@renderer/services/openRoute'
import { tellFailure } from '@renderer/services/tellFailure'
import { useRoutePath } from '@renderer/shell/tabs/useRoute'

import { getNextRun, getTriggerSummary, isOver, triggerToSchedule } from './schedule'
import { TaskFormDialog } from './TaskFormDialog'

const PAGE_SIZE = 50
/** In letters; one line has room for fewer. */
const LONGEST_PREVIEW = 400

/** What agents do by themselves, and when. */
export function TaskSettings() {
  const { t } = useTranslation()
  const { agents } = useAgents()
  const list = usePaginatedQuery('/agent-tasks', {
    limit: PAGE_SIZE,
    fetchOptions: { keepPreviousData: false },
  })
  const { items: tasks, total, page, isLoading, error, hasNext, hasPrev, nextPage, prevPage, refresh } = list
  const [edited, setEdited] = useState<AgentTask | 'new'>()
  /** The task that the address names: its runs are shown. */
  const namedId = useRoutePath().split('/')[3]
  return (
    <SettingsContentColumn
      title={t('settings.menu.scheduled_tasks')}
      actions={
        <Button size="sm" variant="outline" disabled={!agents.length} onClick={() => setEdited('new')}>
          <PlusIcon aria-hidden />
          {t('agent.tasks.add')}
        </Button>
      }
    >
      {error && !tasks.length ? (
        <ReadFailure error={error} onRetry={refresh} />
      ) : tasks.length > 0 ? (
        <ul aria-label={t('settings.menu.scheduled_tasks')} className="divide-y rounded-xl border bg-card">
          {tasks.map((task) => (
            <TaskRow
              key={task.id}
              task={task}
              isNamed={task.id === namedId}
              agentName={agents.find(({ id }) => id === task.agentId)?.name}
              onEdit={() => setEdited(task)}
            />
          ))}
        </ul>
      ) : (
        !isLoading && (
          <EmptyState compact title={t('agent.tasks.empty')} description={t('agent.tasks.empty_help')} />
        )
      )}
      {(hasPrev || hasNext) && (
        <div className="flex items-center justify-end gap-2 text-sm text-muted-foreground">
          {page} / {Math.ceil(total / PAGE_SIZE)}
          <Button size="sm" variant="outline" disabled={!hasPrev} onClick={prevPage}>
            {t('common.previous')}
          </Button>
          <Button size="sm" variant="outline" disabled={!hasNext} onClick={nextPage}>
            {t('common.next')}
          </Button>
        </div>
      )}
      {edited && (
        <TaskFormDialog task={edited === 'new' ? undefined : edited} onClose={() => setEdited(undefined)} />
      )}
    </SettingsContentColumn>
  )
}

interface TaskRowProps {
  task: AgentTask
  isNamed: boolean
  agentName: string | undefined
  onEdit: () => void
}

function TaskRow({ task, isNamed, agentName, onEdit }: TaskRowProps) {
  const { t } = useTranslation()
  const invalidate = useInvalidateCache()
  const [areRunsShown = isNamed, setAreRunsShown] = useState<boolean>()
  const { id: taskId, agentId, name, enabled, trigger, lastRun } = task
  const nextRun = enabled && getNextRun(task)
  const names = { agentId, taskId }
  const { data: lastRuns } = useQuery('/agents/:agentId/tasks/:taskId/logs', {
    params: names,
    query: { limit: 1 },
    enabled: lastRun !== undefined,
  })

  const run = async (failureKey: string, work: () => Promise<unknown>, successKey: string) => {
    try {
      // The agent may have lost the task meanwhile.
      if (!(await work())) throw new Error(t('agent.tasks.gone'))
      void toast.success(t(successKey))
    } catch (error) {
      tellFailure(error, failureKey)
    }
    await invalidate(['/agent-tasks', `/agents/${agentId}/tasks/${taskId}/logs`])
  }
  const remove = async () => {
    const isSure = await popup.confirmDeletion({
      title: t('agent.tasks.delete_title', { name }),
      content: t('agent.tasks.delete_content'),
    })
    if (!isSure) return
    await run(
      'agent.tasks.error.deleteFailed',
      () => ipcApi.request('ai.agent.task.delete', names),
      'common.delete_success',
    )
  }
  const switchTo = (isOn: boolean) => {
    // Its only time is over, so it needs another one.
    if (isOn && isOver(triggerToSchedule(trigger))) onEdit()
    else {
      void run(
        'agent.tasks.error.updateFailed',
        () => ipcApi.request(isOn ? 'ai.agent.task.resume' : 'ai.agent.task.pause', names),
        'common.update_success',
      )
    }
  }
  const details = [
    agentName,
    getTriggerSummary(trigger, t),
    nextRun && t('agent.tasks.next_run', { time: formatMomentShort(nextRun) }),
  ]
  return (
    <li className="px-4 py-2">
      <div className="flex min-h-9 items-center gap-1">
        <button
          type="button"
          aria-expanded={areRunsShown}
          className="min-w-0 flex-1 text-left"
          onClick={() => setAreRunsShown(!areRunsShown)}
        >
          <span className="flex items-center gap-1 text-sm">
            <span className="truncate">{name}</span>
            <ChevronRightIcon
              aria-hidden
              className={cn('size-3.5 shrink-0 text-muted-foreground', areRunsShown && 'rotate-90')}
            />
          </span>
          <span className="block text-xs text-pretty text-muted-foreground">
            {details.filter(Boolean).join(' · ')}
            {lastRuns?.items[0]?.status === 'failed' && (
              <span className="text-destructive"> · {t('agent.tasks.last_run_failed')}</span>
            )}
            {lastRuns?.items[0]?.hasRefusedCalls && (
              <span className="text-warning"> · {t('agent.tasks.last_run_refused')}</span>
            )}
          </span>
        </button>
        <IconButton
          label={labelled(t('agent.tasks.run_now'), name)}
          onClick={onFirstClick(() => {
            setAreRunsShown(true) // That is where its answer comes.
            void run(
              'agent.tasks.error.runFailed',
              () => ipcApi.request('ai.agent.task.run', names),
              'agent.tasks.runTriggered',
            )
          })}
        >
          <PlayIcon aria-hidden />
        </IconButton>
        <IconButton label={labelled(t('common.edit'), name)} onClick={onEdit}>
          <PencilIcon aria-hidden />
        </IconButton>
        <IconButton label={labelled(t('common.delete'), name)} onClick={() => void remove()}>
          <Trash2Icon aria-hidden />
        </IconButton>
        <Switch
          size="sm"
          aria-label={labelled(t('common.enabled'), name)}
          checked={enabled}
          onCheckedChange={switchTo}
        />
      </div>
      {areRunsShown && <TaskRuns agentId={agentId} taskId={taskId} />}
    </li>
  )
}

function TaskRuns({ agentId, taskId }: { agentId: string; taskId: string }) {
  const { t } = useTranslation()
  const { data, isLoading, error } = useQuery('/agents/:agentId/tasks/:taskId/logs', {
    params: { agentId, taskId },
    query: { limit: PAGE_SIZE },
  })
  if (isLoading) return null
  if (error || !data?.items.length) {
    return (
      <p className="py-2 text-xs text-muted-foreground">
        {error ? formatErrorMessage(error) : t('agent.tasks.no_runs')}
      </p>
    )
  }
  return (
    <ol className="flex flex-col gap-1 py-2 text-xs text-muted-foreground">
      {data.items.map(
        ({ id, status, startedAt, durationMs, result, error: failure, sessionId, hasRefusedCalls }) => (
          <li key={id}>
            <button
              type="button"
              title={t('agent.tasks.open_session')}
              disabled={!sessionId}
              className="flex w-full gap-3 rounded-md text-left enabled:hover:text-foreground"
              onClick={() => openRoute('/app/agents', { sessionId: sessionId! })}
            >
              <span className="shrink-0 tabular-nums">{startedAt ? formatMomentShort(startedAt) : '–'}</span>
              <span className="shrink-0">
                {t(`agent.tasks.run_status.${status}`)}
                {hasRefusedCalls && <span className="text-warning"> · {t('agent.tasks.refused')}</span>}
              </span>
              <span className="shrink-0 tabular-nums">
                {durationMs !== null && formatElapsed(durationMs, t)}
              </span>
              <span className="min-w-0 truncate">
                {failure
                  ? formatErrorMessage({ kind: 'service', message: failure })
                  : result && previewMarkdown(result.slice(0, LONGEST_PREVIEW))}
              </span>
            </button>
          </li>
        ),
      )}
    </ol>
  )
}
