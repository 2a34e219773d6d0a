import {
  type DataParts,
  getToolNameFromPart,
  isToolUIPart,
  STOPPED_CALL_ERROR,
  type ToolPart,
} from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'

import {
  getNextTaskOrdinalId,
  getTaskActiveText,
  getTaskId,
  getTaskTitle,
  isTaskRecord,
  normalizeTaskStatus,
  type TaskStatus,
} from '@renderer/components/message/tools/taskRecords'
import { isReportArtifactsToolName } from '@renderer/components/message/tools/toolNames'
import { getReportArtifacts } from '@renderer/components/message/tools/views/MessageReportArtifacts'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

/** What an agent is doing, read from what it has said. Each list keeps the order in which its entries first came. */
export interface SessionStatus {
  todos: Todo[]
  runs: Run[]
  files: SessionFile[]
}

interface Todo {
  id: string
  title: string
  activeText?: string
  status: TaskStatus
}

type TaskEvent = Partial<DataParts['agent-task-event']>

/** A helper or a program that works beside the answer. */
export interface Run extends Pick<
  TaskEvent,
  | 'toolUseId'
  | 'activeText'
  | 'taskType'
  | 'subagentType'
  | 'workflowName'
  | 'summary'
  | 'lastToolName'
  | 'usage'
> {
  id: string
  title: string
  status: string
}

export interface SessionFile {
  path: string
  description?: string
  /** What the agent's tools have done to it. Of others it only says that they are there. */
  change?: 'file_new' | 'file_changed'
}

const ENDED: ReadonlySet<string> = new Set(['completed', 'error', 'failed', 'stopped', 'killed'])

export function buildSessionStatus(
  messages: readonly UiMessage[],
  lateEvents: Readonly<Record<string, TaskEvent>> = {},
): SessionStatus {
  const todos = new Map<string, Todo>()
  const runs = new Map<string, Run>()
  const files = new Map<string, SessionFile>()
  /** Tasks that a turn began which still goes on. */
  const live = new Set<string>()

  for (const { id: messageId, metadata, parts = [] } of messages) {
    for (const [index, part] of parts.entries()) {
      if (part.type === 'data-agent-task-event') {
        applyTaskEvent(runs, part.data)
        if (metadata?.status === 'pending') live.add(part.data.taskId)
      } else if (isToolUIPart(part)) {
        applyTaskTool(todos, part, part.toolCallId || `${messageId}-${index}`)
        for (const file of getFiles(part)) {
          const known = files.get(file.path)
          const change = known?.change === 'file_new' ? known.change : (file.change ?? known?.change)
          files.set(file.path, { ...file, change })
        }
      }
    }
  }
  for (const [taskId, event] of Object.entries(lateEvents)) {
    applyTaskEvent(runs, { ...event, taskId })
    if (event.isBackgrounded && !ENDED.has(event.status ?? '')) live.add(taskId)
  }
  for (const run of runs.values()) {
    // Its turn is over, and nobody has heard of it since.
    if (!ENDED.has(run.status) && !live.has(run.id))
      runs.set(run.id, { ...run, status: 'pending', activeText: undefined })
    todos.delete(run.id)
  }
  // What was begun and not finished waits for the next turn.
  if (!messages.some(({ metadata }) => metadata?.status === 'pending')) {
    for (const todo of todos.values()) if (todo.status === 'in_progress') todo.status = 'pending'
  }
  return { todos: [...todos.values()], runs: [...runs.values()], files: [...files.values()] }
}

/**
 * Answers the messages that it was given before, for as long as only words have come since: they come with every frame, and
 * change nothing here.
 */
export function keepWhileTalking(): (messages: readonly UiMessage[]) => readonly UiMessage[] {
  let kept: readonly UiMessage[] = []
  return (messages) => {
    const isSame =
      messages.length === kept.length && messages.every((message, index) => isSameWork(message, kept[index]!))
    if (!isSame) kept = messages
    return kept
  }
}

function isSameWork(a: UiMessage, b: UiMessage): boolean {
  if (a === b) return true
  if (a.id !== b.id || a.metadata?.status !== b.metadata?.status) return false
  const [work, before] = [a, b].map(({ parts = [] }) =>
    parts.filter(({ type }) => type !== 'text' && type !== 'reasoning'),
  ) as [UiMessage['parts'], UiMessage['parts']]
  return work.length === before.length && work.every((part, index) => part === before[index])
}

function applyTaskTool(todos: Map<string, Todo>, part: ToolPart, fallbackId: string): void {
  const input = isTaskRecord(part.input) ? part.input : {}
  const output = isTaskRecord(part.output) ? part.output : {}
  switch (getToolNameFromPart(part)) {
    case 'TaskCreate': {
      const created = isTaskRecord(output['task']) ? output['task'] : {}
      const id = getTaskId(created) ?? getNextTaskOrdinalId(todos)
      const title = getTaskTitle(created) ?? getTaskTitle(input) ?? id
      todos.set(id, { id, title, activeText: getTaskActiveText(input), status: 'pending' })
      break
    }
    case 'TaskUpdate': {
      const id = getTaskId(input) ?? getTaskId(output) ?? fallbackId
      const known = todos.get(id)
      todos.set(id, {
        id,
        title: getTaskTitle(input) ?? known?.title ?? id,
        activeText: getTaskActiveText(input) ?? known?.activeText,
        status: normalizeTaskStatus(input['status']) ?? known?.status ?? 'pending',
      })
      break
    }
    case 'TaskList':
      for (const task of Array.isArray(output['tasks']) ? output['tasks'].filter(isTaskRecord) : []) {
        const id = getTaskId(task)
        if (!id) continue
        const status = normalizeTaskStatus(task['status']) ?? 'pending'
        todos.set(id, { id, title: getTaskTitle(task) ?? todos.get(id)?.title ?? id, status })
      }
      break
    case 'TodoWrite': {
      // The whole list each time.
      const list = input['todos']
      if (!Array.isArray(list)) break
      todos.clear()
      for (const [index, todo] of list.filter(isTaskRecord).entries()) {
        const id = getTaskId(todo) ?? String(index + 1)
        const status = normalizeTaskStatus(todo['status']) ?? 'pending'
        todos.set(id, { id, title: getTaskTitle(todo) ?? id, activeText: getTaskActiveText(todo), status })
      }
    }
  }
}

function applyTaskEvent(runs: Map<string, Run>, event: TaskEvent & { taskId: string }): void {
  const known = runs.get(event.taskId)
  const title = known?.title || event.title?.trim() || event.description?.trim()
  if (!title) return
  const isStopped = event.status === 'error' && event.error === STOPPED_CALL_ERROR
  const status = isStopped ? 'stopped' : (event.status ?? known?.status ?? 'pending')
  runs.set(event.taskId, {
    id: event.taskId,
    title,
    // What has ended doesn't begin again.
    status: known && ENDED.has(known.status) && !ENDED.has(status) ? known.status : status,
    toolUseId: event.toolUseId ?? known?.toolUseId,
    activeText: event.activeText ?? event.description ?? known?.activeText,
    taskType: event.taskType ?? known?.taskType,
    subagentType: event.subagentType ?? known?.subagentType,
    workflowName: event.workflowName ?? known?.workflowName,
    summary: event.summary ?? known?.summary,
    lastToolName: event.lastToolName ?? known?.lastToolName,
    usage: event.usage ?? known?.usage,
  })
}

const WRITERS: ReadonlySet<string> = new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit'])

/** What the agent has written, and what it says it has made in other ways. */
function getFiles(part: ToolPart): SessionFile[] {
  const name = getToolNameFromPart(part)
  if (isReportArtifactsToolName(name)) {
    return getReportArtifacts([part.input])
  }
  if (!WRITERS.has(name) || part.state !== 'output-available' || !isRecord(part.input)) return []
  const path = part.input['file_path'] ?? part.input['notebook_path']
  if (typeof path !== 'string') return []
  const isNew = typeof part.output === 'string' && part.output.startsWith('File created')
  return [{ path, change: isNew ? 'file_new' : 'file_changed' }]
}
