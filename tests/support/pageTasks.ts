interface TraceEvent {
  name: string
  pid: number
  tid: number
  ts: number
  tdur?: number
  args: { name?: string }
}

/**
 * What the threads of pages had to do, from a trace of the category "toplevel": when each task began, in microseconds, and how
 * long it took by the thread's own time. Other programs on a busy machine don't count.
 */
export function readPageTasks(trace: Buffer): { start: number; took: number }[] {
  const { traceEvents: events } = JSON.parse(trace.toString()) as { traceEvents: TraceEvent[] }
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid}:${tid}`
  const pages = events.filter(({ name, args }) => name === 'thread_name' && args.name === 'CrRendererMain')
  const threads = new Set(pages.map(threadOf))
  // Other events tell of what happens within these.
  const tasks = events.filter((event) => event.name.endsWith('RunTask') && threads.has(threadOf(event)))
  return tasks.map(({ ts, tdur = 0 }) => ({ start: ts, took: tdur }))
}
