import { isRecord } from '@shared/utils/isRecord'

/** The tasks that agents write down for themselves; each of their tools calls the fields as it likes. */

export type TaskStatus = 'pending' | 'in_progress' | 'completed' | 'error'
type TaskRecord = Record<string, unknown>

export const isTaskRecord = isRecord

const TITLE_KEYS = ['title', 'subject', 'content', 'description', 'name']

/** Undefined for a task that has none, or nothing but a number. */
export function getTaskTitle(task: TaskRecord, fallback?: string): string | undefined {
  for (const key of TITLE_KEYS) {
    const value = task[key]
    const title = isRecord(value) ? getTaskTitle(value) : getTaskString(value)
    if (title && !isOrdinalTaskTitle(title)) return title
  }
  return fallback && !isOrdinalTaskTitle(fallback) ? fallback : undefined
}

export const getTaskId = (task: TaskRecord): string | undefined =>
  getTaskString(task['id'] ?? task['taskId'] ?? task['task_id'])

/** What is being done while the task is at work: "Making the new PDF". */
export const getTaskActiveText = (task: TaskRecord): string | undefined =>
  getTaskString(task['activeForm'] ?? task['activeText'])

/** The next number that no task has yet. */
export function getNextTaskOrdinalId(tasks: { has: (id: string) => boolean }): string {
  let ordinal = 1
  while (tasks.has(String(ordinal))) ordinal += 1
  return String(ordinal)
}

const STATUSES: Readonly<Record<string, TaskStatus>> = {
  pending: 'pending',
  in_progress: 'in_progress',
  running: 'in_progress',
  paused: 'in_progress',
  completed: 'completed',
  deleted: 'completed',
  error: 'error',
  failed: 'error',
  killed: 'error',
  stopped: 'error',
}

export const normalizeTaskStatus = (value: unknown): TaskStatus | undefined =>
  typeof value === 'string' && Object.hasOwn(STATUSES, value) ? STATUSES[value] : undefined

const getTaskString = (value: unknown): string | undefined =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() || undefined : undefined

/** "3", "#3", "Task 3" */
const isOrdinalTaskTitle = (title: string): boolean => /^(?:task\s*)?#?\d+\.?$/i.test(title)
