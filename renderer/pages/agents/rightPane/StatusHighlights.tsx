import { nameOfPath } from '@shared/utils/nameOfPath'

import {
  CircleAlertIcon,
  CircleCheckIcon,
  CircleIcon,
  CircleStopIcon,
  LoaderIcon,
  type LucideIcon,
  SquareIcon,
} from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { FileIcon } from '@renderer/components/file-icon'
import {
  cn,
  DynamicVirtualList,
  type DynamicVirtualListProps,
  IconButton,
  toast,
} from '@renderer/components/kit'
import { formatElapsed } from '@renderer/components/message/parts/elapsed'
import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { formatCount } from '@renderer/i18n/formats'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { ContextUsageSummary } from '../ContextUsageSummary'
import {
  buildSessionStatus,
  type SessionFile,
  keepWhileTalking,
  type Run,
  type SessionStatus,
} from './sessionStatus'
import { usePaneActions } from './SessionRightPane'
import { useLiveMessages } from './useLiveMessages'

/** What an agent is doing, as it changes. */
export function useSessionStatus(sessionId: string): SessionStatus {
  const [keep] = useState(keepWhileTalking)
  const messages = keep(useLiveMessages(sessionId))
  const events = useSharedCacheValue(`agent.session.task_events.${sessionId}`)
  return useMemo(() => buildSessionStatus(messages, events), [messages, events])
}

/** At a glance, while the panel is closed. */
export function StatusPreview({ sessionId }: { sessionId: string }) {
  const status = useSessionStatus(sessionId)
  return (
    <StatusHighlights
      sessionId={sessionId}
      status={status}
      isEmpty={status.runs.length + status.files.length === 0}
      size="auto"
      className="max-h-[calc(70vh-1.5rem)] [scrollbar-gutter:auto]"
    >
      <ContextUsageSummary sessionId={sessionId} />
    </StatusHighlights>
  )
}

export interface StatusProps {
  sessionId: string
  status: SessionStatus
}

interface StatusHighlightsProps
  extends StatusProps, Pick<DynamicVirtualListProps<SessionFile>, 'size' | 'className'> {
  'data-ui'?: string
  isEmpty: boolean
  /** Stands above. */
  children: ReactNode
}

/**
 * Who works for the agent, and what it has written. There may be hundreds of files, and each frame of an answer costs the
 * more, the more is in the page.
 */
export function StatusHighlights({ sessionId, status, isEmpty, children, ...rest }: StatusHighlightsProps) {
  const { t } = useTranslation()
  const { runs, files } = status
  return (
    <DynamicVirtualList
      {...rest}
      header={
        <div className="flex flex-col gap-6">
          {children}
          {runs.length > 0 && (
            <Section title={t('agent.right_pane.status.runs')}>
              {runs.map((run) => (
                <RunRow key={run.id} run={run} sessionId={sessionId} />
              ))}
            </Section>
          )}
          {files.length > 0 && (
            <SectionTitle title={t('agent.right_pane.tabs.files')} aside={String(files.length)} />
          )}
          {isEmpty && <p className="text-sm text-muted-foreground">{t('agent.right_pane.status.empty')}</p>}
        </div>
      }
      list={files}
      getItemKey={(index) => files[index]!.path}
      estimateSize={() => FILE_HEIGHT}
      overscan={2}
    >
      {(file) => <FileRow file={file} />}
    </DynamicVirtualList>
  )
}

const FILE_HEIGHT = 28

function FileRow({ file: { path, description, change } }: { file: SessionFile }) {
  const { t } = useTranslation()
  const { openArtifactFile } = usePaneActions()
  return (
    <button
      type="button"
      title={description ?? path}
      className="flex w-full items-center gap-2 pt-2 text-left text-sm hover:underline"
      onClick={() => openArtifactFile(path)}
    >
      <FileIcon name={path} size={16} className="shrink-0 overflow-visible text-icon" />
      <span className="min-w-0 flex-1 truncate">{nameOfPath(path)}</span>
      {change && (
        <span className="text-xs text-muted-foreground">{t(`agent.right_pane.status.${change}`)}</span>
      )}
    </button>
  )
}

interface SectionTitleProps {
  title: string
  aside?: string
}

const SectionTitle = ({ title, aside }: SectionTitleProps) => (
  <h3 className="flex justify-between text-xs text-muted-foreground">
    {title}
    <span className="tabular-nums">{aside}</span>
  </h3>
)

export function Section({ children, ...title }: SectionTitleProps & { children: ReactNode }) {
  return (
    <section aria-label={title.title} className="flex flex-col gap-2">
      <SectionTitle {...title} />
      <ul className="flex flex-col gap-2 text-sm">{children}</ul>
    </section>
  )
}

const LOOKS: Readonly<Record<string, [icon: LucideIcon, look: string]>> = {
  completed: [CircleCheckIcon, 'text-success'],
  in_progress: [LoaderIcon, 'animate-spin text-info'],
  error: [CircleAlertIcon, 'text-destructive'],
  stopped: [CircleStopIcon, 'text-muted-foreground'],
}

export function StatusIcon({ status }: { status: string }) {
  const { t } = useTranslation()
  const [Icon, look] = LOOKS[status] ?? [CircleIcon, 'text-muted-foreground']
  return (
    <Icon
      data-ui="agents.task-status-icon"
      role="img"
      aria-label={
        status === 'stopped'
          ? t('message.tools.stopped')
          : t(`agent.task.status.${status in LOOKS ? status : 'pending'}`)
      }
      size={16}
      className={cn('mt-0.5 shrink-0', look)}
    />
  )
}

/** What a helper says and what a command prints can be looked into. */
function RunRow({ run, sessionId }: { run: Run; sessionId: string }) {
  const { t } = useTranslation()
  const { openAgentToolFlow } = usePaneActions()
  const [isStopping, setIsStopping] = useState(false)
  const { id, title, activeText, status, toolUseId, subagentType, workflowName, taskType, usage } = run
  const isWorkflow = workflowName !== undefined
  const isCommand = taskType === 'local_bash'
  const isRunning = status === 'in_progress'
  const activity = isRunning ? activeText : undefined
  const name = isWorkflow ? workflowName : activity || title
  const details = [
    isWorkflow ? run.lastToolName : (subagentType ?? (isCommand ? t('message.tools.labels.bash') : taskType)),
    usage?.totalTokens !== undefined &&
      t('chat.message.token_details.tokens', {
        count: usage.totalTokens,
        value: formatCount(usage.totalTokens),
      }),
    isWorkflow &&
      usage?.toolUses !== undefined &&
      t('agent.right_pane.status.tool_uses', { count: usage.toolUses }),
    usage?.durationMs !== undefined && formatElapsed(usage.durationMs, t),
  ].filter(Boolean)
  const notes = isWorkflow
    ? [run.summary, activity].filter((note) => note && ![name, title].includes(note))
    : []

  const stop = async () => {
    setIsStopping(true)
    try {
      if (await ipcApi.request('ai.agent.session.stop_background_task', { sessionId, taskId: id })) return
      toast.error(t('agent.right_pane.status.stop_run_task_failed'))
    } catch (error) {
      tellFailure(error, 'agent.right_pane.status.stop_run_task_failed', 'Failed to stop background task')
    }
    setIsStopping(false)
  }
  const text = (
    <span className="flex min-w-0 flex-1 flex-col text-left">
      <span className="line-clamp-2">{name}</span>
      {notes.map((note) => (
        <span key={note} className="line-clamp-2 text-xs text-muted-foreground">
          {note}
        </span>
      ))}
      <span className="truncate text-xs text-muted-foreground">{details.join(' · ')}</span>
    </span>
  )
  return (
    <li className="flex items-start gap-2">
      <StatusIcon status={status} />
      {toolUseId !== undefined && !isWorkflow ? (
        <button
          type="button"
          className="flex min-w-0 flex-1 hover:underline"
          onClick={() => openAgentToolFlow({ toolCallId: toolUseId, title })}
        >
          {text}
        </button>
      ) : (
        text
      )}
      {isRunning && (
        <IconButton
          disabled={isStopping}
          label={t('agent.right_pane.status.stop_run_task')}
          onClick={() => void stop()}
        >
          <SquareIcon />
        </IconButton>
      )}
    </li>
  )
}
