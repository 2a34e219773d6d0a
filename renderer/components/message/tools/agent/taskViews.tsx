import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'

import { ChatMarkdown } from '../../markdown/ChatMarkdown'
import { Section } from '../pieces/Section'
import { SkeletonValue } from '../pieces/streaming'
import { Truncated } from '../pieces/Truncated'
import { normalizeTaskStatus } from '../taskRecords'
import { truncateOutput } from '../toolOutputs'
import { getRecords, getText } from './fields'
import type { ToolView } from './renderTool'
import { isRecord } from '@shared/utils/isRecord'

/** The tools with which agents keep a list of tasks for themselves. */

const param = (value: string | undefined) => <SkeletonValue value={value} width="150px" />
/** Of a task that only its number is known of. */
const getTaskTargetLabel = (id: string | undefined) => id && (/^\d+$/.test(id) ? `#${id}` : id)

export const TaskCreateTool: ToolView = ({ input }) => ({
  params: param(getText(input, 'description') ?? getText(input, 'subject')),
})

export const TaskUpdateTool: ToolView = ({ input }) => ({
  params: param(
    getText(input, 'description') ??
      getText(input, 'subject') ??
      getTaskTargetLabel(getText(input, 'taskId')),
  ),
})

export const TaskGetTool: ToolView = ({ input, output }) => {
  const task = isRecord(output) ? output['task'] : undefined
  return {
    params: param(getTaskTargetLabel(getText(input, 'taskId'))),
    children: isRecord(task) ? <TaskListView tasks={[task]} /> : undefined,
  }
}

export const TaskListTool: ToolView = ({ output }) => {
  const tasks = getRecords(output, 'tasks')
  return {
    params: <TaskListActivity />,
    children: tasks.length > 0 ? <TaskListView tasks={tasks} /> : undefined,
  }
}

const TaskListActivity = () => useTranslation().t('message.tools.activity.taskList')

export const TaskOutputTool: ToolView = ({ input, output }) => ({
  params: param(getTaskTargetLabel(getText(input, 'task_id'))),
  children: truncateOutput(output).data ? (
    <div data-ui="chat.task-output-tool">
      <TaskTextOutput output={output} />
    </div>
  ) : undefined,
})

export const TaskStopTool: ToolView = ({ input, output }) => {
  const message = getText(output, 'message')
  const id = getText(output, 'task_id') ?? getText(input, 'task_id') ?? getText(input, 'shell_id')
  return {
    params: param(getTaskTargetLabel(id)),
    children: message ? <TaskTextOutput output={message} /> : undefined,
  }
}

const STATUS_LOOKS = {
  completed: 'border-success/40 bg-success/10 text-success',
  in_progress: 'border-info/40 bg-info/10 text-info',
  error: 'border-destructive/40 bg-destructive/10 text-destructive',
  pending: 'bg-muted text-muted-foreground',
}

function TaskListView({ tasks }: { tasks: readonly Record<string, unknown>[] }) {
  const { t } = useTranslation()
  return (
    <ul data-ui="chat.task-list-view" className="flex flex-col gap-1.5">
      {tasks.map((task, index) => {
        const status = normalizeTaskStatus(task['status']) ?? 'pending'
        const owner = getText(task, 'owner')
        return (
          <li key={getText(task, 'id') ?? index} className="flex items-center gap-3">
            <div className="min-w-0 flex-1">
              <div className="truncate">{getText(task, 'subject')}</div>
              {owner && <div className="truncate text-xs text-muted-foreground">{owner}</div>}
            </div>
            <span className={cn('shrink-0 rounded-full border px-2 text-xs leading-5', STATUS_LOOKS[status])}>
              {t(`agent.task.status.${status}`)}
            </span>
          </li>
        )
      })}
    </ul>
  )
}

function TaskTextOutput({ output }: { output: unknown }) {
  const { t } = useTranslation()
  return (
    <Section data-ui="chat.task-text-output" title={t('message.tools.sections.output')}>
      <div className="rounded-lg bg-muted px-3 py-2">
        <Truncated output={output}>{(text) => <StaticMarkdown text={text} />}</Truncated>
      </div>
    </Section>
  )
}

/** Markdown that is there all at once. */
export const StaticMarkdown = ({ text }: { text: string }) => (
  <ChatMarkdown block={{ id: 'tool-output', status: 'success', content: text }} />
)
