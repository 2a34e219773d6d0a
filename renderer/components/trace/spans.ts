import type { SpanEntity } from '@shared/ai/spanEntity'

export interface TraceRow {
  span: SpanEntity
  depth: number
  /** On the time line of the whole trace, in percent. */
  start: number
  percent: number
}

/** Each span below its parent, in the order in which they began. One whose parent is unknown stands at the top. */
export function buildTraceRows(spans: readonly SpanEntity[]): TraceRow[] {
  const ids = new Set(spans.map(({ id }) => id))
  const children = Map.groupBy(
    spans.toSorted((a, b) => a.startTime - b.startTime),
    ({ parentId }) => (ids.has(parentId) ? parentId : ''),
  )
  const ends = spans.map(({ startTime, endTime }) => endTime ?? startTime)
  const begin = spans.reduce((first, { startTime }) => Math.min(first, startTime), Infinity)
  const length = Math.max(ends.reduce((last, end) => Math.max(last, end), -Infinity) - begin, 1)
  const rows: TraceRow[] = []
  const add = (parentId: string, depth: number) => {
    for (const span of children.get(parentId) ?? []) {
      const { startTime, endTime } = span
      rows.push({
        span,
        depth,
        start: ((startTime - begin) / length) * 100,
        percent: (((endTime ?? startTime) - startTime) / length) * 100,
      })
      add(span.id, depth + 1)
    }
  }
  add('', 0)
  return rows
}

/** Fewer digits the longer it took. */
export function convertTime(ms: number | undefined): string {
  if (ms === undefined) return ''
  if (ms > 100_000) return `${(ms / 1000).toFixed(0)}s`
  if (ms > 10_000) return `${(ms / 1000).toFixed(1)}s`
  if (ms > 1000) return `${(ms / 1000).toFixed(2)}s`
  if (ms > 100) return `${ms.toFixed(0)}ms`
  return `${ms.toFixed(ms > 10 ? 1 : 2)}ms`
}

type Place = readonly [event: string, ...attributes: string[]]

const INPUTS = ['inputs', 'user_prompt', 'tool_input', 'tool_parameters']
const INPUT_EVENTS: readonly Place[] = [
  ['user_prompt', 'prompt', 'log.body'],
  ['api_request_body', 'body', 'body_ref'],
  ['tool.output', 'input', 'tool_input', 'tool.input'],
]
const OUTPUTS = ['outputs', 'response.model_output', 'model_output']
const OUTPUT_EVENTS: readonly Place[] = [
  ['api_response_body', 'body', 'body_ref'],
  ['tool.output', 'output', 'tool_output', 'tool.output', 'result'],
  ['tool_result', 'tool_result', 'result', 'log.body'],
]

export const getSpanInputs = (span: SpanEntity): unknown => findData(span, INPUTS, INPUT_EVENTS)
export const getSpanOutputs = (span: SpanEntity): unknown => findData(span, OUTPUTS, OUTPUT_EVENTS)

function findData({ attributes, events }: SpanEntity, names: readonly string[], places: readonly Place[]) {
  const pick = (record: Record<string, unknown>, keys: readonly string[]) =>
    keys.map((key) => record[key]).find((value) => value !== undefined)
  const own = pick(attributes, names)
  if (own !== undefined) return own
  for (const [eventName, ...keys] of places) {
    for (const event of events) {
      if (event.name.replace(/^claude_code\./, '') !== eventName) continue
      const found = pick(event.attributes, keys)
      if (found !== undefined) return found
    }
  }
  return undefined
}
