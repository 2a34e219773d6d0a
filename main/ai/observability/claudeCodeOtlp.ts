import type { SpanEntity, SpanEvent } from '@shared/ai/spanEntity'
import { isRecord, recordsOf } from '@shared/utils/isRecord'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import type { AgentRuntimeTraceContext } from './turnSpans'

/** What the program that runs an agent tells of its work, as OpenTelemetry's JSON, in the words of our traces. */

type Json = Record<string, unknown>
type Attributes = Record<string, unknown>
type ResolveTraceContext = (traceId: string) => AgentRuntimeTraceContext | undefined

interface SpanLogEvent {
  traceId: string
  spanId: string
  event: SpanEvent
}

export const spansFromPayload = (payload: Json, resolve: ResolveTraceContext): SpanEntity[] =>
  walk(payload, ['resourceSpans', 'scopeSpans', 'spans'], (span, inherited) =>
    convertSpan(span, inherited, resolve),
  )

export const logEventsFromPayload = (payload: Json): SpanLogEvent[] =>
  walk(payload, ['resourceLogs', 'scopeLogs', 'logRecords'], convertLogRecord)

function walk<Result>(
  payload: Json,
  [resources, scopes, records]: [string, string, string],
  convert: (record: Json, inherited: Attributes) => Result | undefined,
): Result[] {
  return recordsOf(payload[resources]).flatMap((resource) => {
    const ofResource = prefixed('resource.', resource['resource'])
    return recordsOf(resource[scopes]).flatMap((scope) => {
      const inherited = { ...ofResource, ...prefixed('scope.', scope['scope']) }
      return recordsOf(scope[records]).flatMap((record) => convert(record, inherited) ?? [])
    })
  })
}

const prefixed = (prefix: string, holder: unknown): Attributes =>
  Object.fromEntries(
    Object.entries(readAttributes(isRecord(holder) ? holder['attributes'] : undefined)).map(
      ([key, value]) => [prefix + key, value],
    ),
  )

const idOf = (value: unknown, length: number): string | undefined => {
  const id = typeof value === 'string' ? value.toLowerCase() : ''
  return id.length === length && /^[0-9a-f]+$/.test(id) && /[^0]/.test(id) ? id : undefined
}
const traceIdOf = (value: unknown) => idOf(value, 32)
const spanIdOf = (value: unknown) => idOf(value, 16)

// ---- spans ------------------------------------------------------------------------------------------------

const KINDS = ['INTERNAL', 'SERVER', 'CLIENT', 'PRODUCER', 'CONSUMER'] as const
const KIND_BY_VALUE: Record<string, SpanEntity['kind']> = { 0: 'INTERNAL' }
for (const [at, kind] of KINDS.entries()) {
  for (const name of [`SPAN_KIND_${kind}`, kind, at + 1]) KIND_BY_VALUE[name] = kind
}
const STATUS_BY_VALUE: Record<string, SpanEntity['status']> = {}
for (const [at, status] of (['UNSET', 'OK', 'ERROR'] as const).entries()) {
  for (const name of [`STATUS_CODE_${status}`, status, at]) STATUS_BY_VALUE[name] = status
}

export function convertSpan(
  span: Json,
  inherited: Attributes,
  resolve: ResolveTraceContext,
): SpanEntity | undefined {
  const [traceId, id] = [traceIdOf(span['traceId']), spanIdOf(span['spanId'])]
  if (!traceId || !id) return undefined
  const name = typeof span['name'] === 'string' ? span['name'] : ''
  const context = resolve(traceId)
  const own = { ...inherited, ...readAttributes(span['attributes']) }
  const modelName =
    firstText(own, 'model', 'gen_ai.request.model', 'gen_ai.response.model') ?? context?.modelName
  const events = recordsOf(span['events']).map(convertEvent)
  const rootSpanId = context?.rootSpanId === id ? undefined : context?.rootSpanId
  const { code } = isRecord(span['status']) ? span['status'] : {}
  const endTime = span['endTimeUnixNano'] ? toMilliseconds(span['endTimeUnixNano']) : null
  const usage = resolveUsage(own)
  return {
    id,
    traceId,
    parentId: spanIdOf(span['parentSpanId']) ?? rootSpanId ?? '',
    name: name || 'claude_code.span',
    startTime: toMilliseconds(span['startTimeUnixNano']),
    endTime,
    status: STATUS_BY_VALUE[String(code)] ?? 'UNSET',
    kind: KIND_BY_VALUE[String(span['kind'])] ?? 'INTERNAL',
    attributes: {
      ...own,
      ...withoutAbsent({
        inputs: own['inputs'] ?? resolveSpanInputs(name, own, events),
        outputs: own['outputs'] ?? resolveSpanOutputs(name, own, events),
      }),
      ...(context && {
        'trace.topicId': context.topicId,
        'trace.modelName': modelName ?? '',
        'zs.agent_session_id': context.sessionId,
        'zs.agent_turn_id': context.turnId,
      }),
    },
    isEnd: endTime !== null,
    events,
    links: recordsOf(span['links']).flatMap((link) => convertLink(link) ?? []),
    ...withoutAbsent({ topicId: context?.topicId, modelName, usage }),
  }
}

const convertEvent = (event: Json): SpanEvent => ({
  name: typeof event['name'] === 'string' ? event['name'] : '',
  time: unixNanoToHrTime(event['timeUnixNano']),
  attributes: toOtelAttributes(readAttributes(event['attributes'])),
  droppedAttributesCount: Number(event['droppedAttributesCount'] ?? 0),
})

function convertLink(link: Json): SpanEntity['links'][number] | undefined {
  const [traceId, spanId] = [traceIdOf(link['traceId']), spanIdOf(link['spanId'])]
  if (!traceId || !spanId) return undefined
  return { context: { traceId, spanId }, attributes: toOtelAttributes(readAttributes(link['attributes'])) }
}

function resolveUsage(attributes: Attributes): SpanEntity['usage'] {
  const read = (...names: string[]) => {
    const found = names.map((name) => attributes[name]).find(isNumeric)
    return found === undefined ? undefined : Number(found)
  }
  const prompt = read('input_tokens', 'gen_ai.usage.input_tokens', 'usage.input_tokens')
  const completion = read('output_tokens', 'gen_ai.usage.output_tokens', 'usage.output_tokens')
  const details = withoutAbsent({
    cache_read_tokens: read('cache_read_tokens', 'cache_read_input_tokens'),
    cache_creation_tokens: read('cache_creation_tokens', 'cache_creation_input_tokens'),
  }) as Record<string, number>
  const hasDetails = Object.keys(details).length > 0
  if (prompt === undefined && completion === undefined && !hasDetails) return undefined
  const [prompt_tokens, completion_tokens] = [prompt ?? 0, completion ?? 0]
  return {
    prompt_tokens,
    completion_tokens,
    total_tokens: prompt_tokens + completion_tokens,
    ...(hasDetails && { prompt_tokens_details: details }),
  }
}

const isNumeric = (value: unknown) =>
  typeof value === 'number' || (typeof value === 'string' && value.trim() !== '' && !isNaN(Number(value)))

const firstOf = (attributes: Attributes, ...names: string[]): unknown =>
  names.map((name) => attributes[name]).find((value) => value !== undefined && value !== null && value !== '')
const firstText = (attributes: Attributes, ...names: string[]): string | undefined => {
  const value = firstOf(attributes, ...names)
  return typeof value === 'string' ? value : undefined
}

const ofToolEvent = (events: readonly SpanEvent[], ...names: string[]): unknown =>
  events
    .filter(({ name }) => name === 'tool.output')
    .map(({ attributes }) => firstOf(attributes, ...names))
    .find((value) => value !== undefined)

function select(attributes: Attributes, names: readonly string[]): Attributes | undefined {
  const chosen = Object.fromEntries(
    names.filter((name) => attributes[name] !== undefined).map((name) => [name, attributes[name]]),
  )
  return Object.keys(chosen).length > 0 ? chosen : undefined
}

const INPUTS: Record<string, readonly string[]> = {
  'claude_code.llm_request': ['model', 'gen_ai.request.model', 'query_source', 'agent_id'],
  'claude_code.tool': ['tool_name', 'file_path', 'full_command', 'skill_name', 'subagent_type'],
  'claude_code.hook': ['hook_event', 'hook_name', 'hook_definitions'],
}
const OTHER_INPUTS = ['new_context', 'system_prompt_preview', 'user_system_prompt', 'interaction.sequence']

const resolveSpanInputs = (name: string, attributes: Attributes, events: readonly SpanEvent[]) =>
  firstOf(attributes, 'user_prompt', 'tool_input', 'tool_parameters') ??
  ofToolEvent(events, 'input', 'tool_input', 'tool.input') ??
  select(attributes, INPUTS[name] ?? OTHER_INPUTS)

function resolveSpanOutputs(name: string, attributes: Attributes, events: readonly SpanEvent[]) {
  const names =
    name === 'claude_code.llm_request'
      ? ['request_id', 'gen_ai.response.id', 'stop_reason', 'response.has_tool_call', 'success']
      : name.startsWith('claude_code.tool')
        ? ['result_tokens', 'success', 'error', 'duration_ms']
        : ['response.model_output', 'success', 'error']
  return (
    firstOf(attributes, 'response.model_output', 'model_output') ??
    ofToolEvent(events, 'output', 'tool_output', 'tool.output', 'result') ??
    select(attributes, names)
  )
}

// ---- log records ------------------------------------------------------------------------------------------

function convertLogRecord(record: Json, inherited: Attributes): SpanLogEvent | undefined {
  const [traceId, spanId] = [traceIdOf(record['traceId']), spanIdOf(record['spanId'])]
  if (!traceId || !spanId) return undefined
  const { severityText, severityNumber } = record
  const body = anyValueToAttributeValue(record['body'])
  const attributes = withoutAbsent({
    'otel.signal': 'logs',
    ...inherited,
    ...readAttributes(record['attributes']),
    'log.severity_text': severityText,
    'log.severity_number': severityNumber,
    'log.body': body,
  }) as Attributes
  const severity = typeof severityText === 'string' && severityText ? `.${severityText.toLowerCase()}` : ''
  const given = attributes['event.name']
  return {
    traceId,
    spanId,
    event: {
      name: typeof given === 'string' ? given : `claude_code.log${severity}`,
      time: unixNanoToHrTime(record['timeUnixNano'] || record['observedTimeUnixNano']),
      attributes: toOtelAttributes(attributes),
      droppedAttributesCount: 0,
    },
  }
}

// ---- values -----------------------------------------------------------------------------------------------

const readAttributes = (list: unknown): Attributes =>
  Object.fromEntries(
    recordsOf(list)
      .map(({ key, value }) => [key, anyValueToAttributeValue(value)] as const)
      .filter(([key, value]) => typeof key === 'string' && key !== '' && value !== undefined),
  ) as Attributes

function anyValueToAttributeValue(value: unknown): unknown {
  if (!isRecord(value)) return undefined
  const { stringValue, boolValue, intValue, doubleValue, bytesValue, arrayValue, kvlistValue } = value
  if (stringValue !== undefined) return String(stringValue)
  if (boolValue !== undefined) return boolValue
  if (intValue !== undefined) return Number(intValue)
  if (doubleValue !== undefined) return Number(doubleValue)
  if (bytesValue !== undefined) return bytesValue
  if (isRecord(arrayValue)) {
    return recordsOf(arrayValue['values'])
      .map(anyValueToAttributeValue)
      .filter((member) => member !== undefined)
  }
  if (!isRecord(kvlistValue)) return undefined
  return Object.fromEntries(
    Object.entries(readAttributes(kvlistValue['values'])).filter(([, member]) => typeof member !== 'object'),
  )
}

const toOtelAttributes = (attributes: Attributes): Attributes =>
  Object.fromEntries(
    Object.entries(attributes).map(([name, value]) => [name, attributeValueToOtelAttributeValue(value)]),
  )

/** Texts, numbers, yes or no, and lists of one of them; all else as JSON. */
function attributeValueToOtelAttributeValue(value: unknown): unknown {
  if (value === undefined || value === null || typeof value !== 'object') return value ?? undefined
  if (!Array.isArray(value)) return JSON.stringify(value)
  const members: unknown[] = value.filter((member) => member !== undefined && member !== null)
  const types = new Set(members.map((member) => typeof member))
  return types.size > 1 || types.has('object') ? JSON.stringify(value) : members
}

/** Nanoseconds don't fit into a number, so they come as text. */
function unixNanoToHrTime(value: unknown): [seconds: number, nanoseconds: number] {
  try {
    const nanoseconds = BigInt(value as string | number)
    if (value) return [Number(nanoseconds / 1_000_000_000n), Number(nanoseconds % 1_000_000_000n)]
  } catch {
    // No time that anybody could read: now will do.
  }
  const now = Date.now()
  return [Math.floor(now / 1000), (now % 1000) * 1_000_000]
}

function toMilliseconds(value: unknown): number {
  const [seconds, nanoseconds] = unixNanoToHrTime(value)
  return seconds * 1000 + Math.floor(nanoseconds / 1_000_000)
}
