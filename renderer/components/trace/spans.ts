import type { SpanEntity } from '@shared/ai/spanEntity'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'
import { parseJSON } from '@shared/utils/parseJson'

import { formatDecimal } from '@renderer/i18n/formats'

export interface TraceRow {
  span: SpanEntity
  depth: number
  hasChildren: boolean
  /** In milliseconds; up to now while it goes on. */
  duration: number
  /** On the time line of the whole trace, in percent. */
  start: number
  percent: number
}

const NOTHING: ReadonlySet<string> = new Set()

/** Each span below its parent, in the order in which they began. One whose parent is unknown stands at the top. */
export function buildTraceRows(
  spans: readonly SpanEntity[],
  foldedIds = NOTHING,
  now = Date.now(),
): TraceRow[] {
  const ids = new Set(spans.map(({ id }) => id))
  const children = Map.groupBy(
    spans.toSorted((a, b) => a.startTime - b.startTime),
    ({ parentId }) => (ids.has(parentId) ? parentId : ''),
  )
  const endOf = ({ endTime }: SpanEntity) => endTime ?? now
  const begin = spans.reduce((first, { startTime }) => Math.min(first, startTime), Infinity)
  const length = Math.max(spans.reduce((last, span) => Math.max(last, endOf(span)), -Infinity) - begin, 1)
  const rows: TraceRow[] = []
  const add = (parentId: string, depth: number) => {
    for (const span of children.get(parentId) ?? []) {
      const duration = endOf(span) - span.startTime
      rows.push({
        span,
        depth,
        hasChildren: children.has(span.id),
        duration,
        start: ((span.startTime - begin) / length) * 100,
        percent: (duration / length) * 100,
      })
      if (!foldedIds.has(span.id)) add(span.id, depth + 1)
    }
  }
  add('', 0)
  return rows
}

/** Fewer digits the longer it took. */
export function convertTime(ms: number | null | undefined): string {
  if (ms === undefined || ms === null) return ''
  if (ms > 100_000) return `${formatDecimal(ms / 1000, 0)}s`
  if (ms > 10_000) return `${formatDecimal(ms / 1000, 1)}s`
  if (ms > 1000) return `${formatDecimal(ms / 1000, 2)}s`
  if (ms > 100) return `${formatDecimal(ms, 0)}ms`
  return `${formatDecimal(ms, ms > 10 ? 1 : 2)}ms`
}

/** "2026-01-31 09:05:07.042" */
export function formatDate(timestamp: number | null | undefined): string {
  if (!timestamp) return ''
  const date = new Date(timestamp)
  const two = (value: number) => String(value).padStart(2, '0')
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-')
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(':')
  return `${day} ${time}.${String(date.getMilliseconds()).padStart(3, '0')}`
}

interface SpanModel {
  id: string
  name: string
  providerId?: string
}

export const textAttribute = ({ attributes }: SpanEntity, name: string): string | undefined => {
  const value = attributes[name]
  return typeof value === 'string' && value ? value : undefined
}

/** The model that a span names in one of several ways. */
export function resolveSpanModel(span: SpanEntity): SpanModel | undefined {
  const name = span.modelName || textAttribute(span, 'modelName') || textAttribute(span, 'ai.model.id')
  if (!name) return undefined
  const unique = textAttribute(span, 'zs.model_id')
  if (isUniqueModelId(unique)) {
    const { providerId, modelId } = parseUniqueModelId(unique)
    return { id: modelId, name, providerId }
  }
  return {
    id: textAttribute(span, 'ai.model.id') ?? name,
    name,
    providerId: textAttribute(span, 'ai.model.provider'),
  }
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

/** What is left when nobody noted the whole: single facts. */
const INPUT_FACTS = [
  'new_context',
  'system_prompt_preview',
  'user_system_prompt',
  'model',
  'gen_ai.request.model',
  'query_source',
  'tool_name',
  'file_path',
  'full_command',
  'skill_name',
  'subagent_type',
  'hook_event',
  'hook_name',
  'hook_definitions',
]
const OUTPUT_FACTS = [
  'request_id',
  'gen_ai.response.id',
  'stop_reason',
  'response.has_tool_call',
  'result_tokens',
  'success',
  'error',
  'duration_ms',
]

export const getSpanInputs = (span: SpanEntity): unknown =>
  findData(span, INPUTS, INPUT_EVENTS) ?? factsOf(span, INPUT_FACTS)
export const getSpanOutputs = (span: SpanEntity): unknown =>
  findData(span, OUTPUTS, OUTPUT_EVENTS) ?? factsOf(span, OUTPUT_FACTS)

function factsOf({ attributes }: SpanEntity, names: readonly string[]): Record<string, unknown> | undefined {
  const facts = names.filter((name) => attributes[name] !== undefined).map((name) => [name, attributes[name]])
  return facts.length > 0 ? (Object.fromEntries(facts) as Record<string, unknown>) : undefined
}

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

export interface SpanTab {
  value: string
  label: string
  data: unknown
}

/** The text of a tab, and the language in which it is coloured. Instead of outputs a failed span shows why. */
export function formatTabData(
  { status, events }: SpanEntity,
  tabs: readonly SpanTab[],
  activeTab: string,
): { value: string; language: 'json' | 'text' } {
  const exception =
    activeTab === 'outputs' && status === 'ERROR' && events.find(({ name }) => name === 'exception')
  const data = exception || tabs.find(({ value }) => value === activeTab)?.data
  if (typeof data === 'object' && data !== null) return json(data)
  const text = data === undefined || data === null ? '' : String(data as string)
  const parsed: unknown = /^[{[]/.test(text) ? parseJSON(text) : undefined
  return parsed === undefined || parsed === null ? { value: text, language: 'text' } : json(parsed)
}

const json = (data: unknown) => ({ value: JSON.stringify(data, null, 2), language: 'json' as const })
