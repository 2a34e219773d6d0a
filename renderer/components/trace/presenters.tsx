import type { TFunction } from 'i18next'
import type { SpanEntity } from '@shared/ai/spanEntity'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'
import type { ReactNode } from 'react'

import { ModelAvatar } from '../kit'
import { getSpanInputs, getSpanOutputs, resolveSpanModel, type SpanTab, textAttribute } from './spans'

type Translate = TFunction

interface SpanRow {
  label: string
  value?: string
  content?: ReactNode
}

/** What is told of a span: its main facts in rows, its data in tabs. */
interface SpanPresentation {
  rows: SpanRow[]
  tabs: SpanTab[]
}

export function presentSpan(span: SpanEntity, t: Translate): SpanPresentation {
  if (span.attributes['http.method'] !== undefined) return presentHttp(span, t)
  if (span.attributes['tags'] === 'MCP') return presentMcp(span, t)
  const isTurn = ['gen_ai.operation.name', 'zs.trigger'].some((name) => span.attributes[name] !== undefined)
  return isTurn ? presentTurn(span, t) : presentModel(span, t)
}

const tabsOf = (span: SpanEntity, t: Translate, inputs: unknown, outputs: unknown): SpanTab[] => [
  { value: 'inputs', label: t('trace.inputs'), data: inputs },
  { value: 'outputs', label: t('trace.outputs'), data: outputs },
  { value: 'raw', label: t('message.tools.raw'), data: span },
]

function presentHttp(span: SpanEntity, t: Translate): SpanPresentation {
  const { attributes } = span
  const status = [attributes['http.status'], attributes['http.statusText']].filter(Boolean).join(' ')
  const [inputs, outputs, raw] = tabsOf(span, t, attributes['inputs'], attributes['outputs'])
  return {
    rows: [
      { label: t('trace.requestMethod'), value: textAttribute(span, 'http.method') ?? '' },
      { label: t('trace.requestUrl'), value: textAttribute(span, 'http.url') ?? '' },
      { label: t('trace.responseStatus'), value: status },
    ],
    tabs: [
      inputs!,
      outputs!,
      {
        value: 'requestHeaders',
        label: t('trace.requestHeaders'),
        data: attributes['http.request.headers'],
      },
      {
        value: 'responseHeaders',
        label: t('trace.responseHeaders'),
        data: attributes['http.response.headers'],
      },
      raw!,
    ],
  }
}

function presentMcp(span: SpanEntity, t: Translate): SpanPresentation {
  const call = parseMcpCall(textAttribute(span, 'inputs'))
  const rows = [
    { label: t('trace.serverName'), value: call?.server.name },
    { label: t('trace.serverType'), value: call?.server.type },
    { label: t('trace.serverDescription'), value: call?.server.description },
  ]
  return {
    rows: rows.filter(({ value }) => value),
    tabs: tabsOf(span, t, call?.args ?? getSpanInputs(span), getSpanOutputs(span)),
  }
}

interface McpCall {
  server: { name?: string; type?: string; description?: string }
  args?: unknown
}

/** The server itself where its tools are listed, else what it was called with. */
function parseMcpCall(inputs: string | undefined): McpCall | undefined {
  const parsed = parseJSON(inputs ?? '')
  const input: unknown = Array.isArray(parsed) ? parsed[0] : undefined
  if (!isRecord(input)) return undefined
  const server = isRecord(input['server']) ? input['server'] : input
  const text = (name: string) => (typeof server[name] === 'string' ? server[name] : undefined)
  return {
    server: { name: text('name'), type: text('type'), description: text('description') },
    args: input['args'],
  }
}

function presentTurn(span: SpanEntity, t: Translate): SpanPresentation {
  const toolCalls = span.attributes['zs.tool_calls']
  const rows = [
    { label: t('trace.agent'), value: textAttribute(span, 'gen_ai.agent.name') },
    { label: t('trace.operation'), value: textAttribute(span, 'gen_ai.operation.name') },
    { label: t('trace.toolCalls'), value: typeof toolCalls === 'number' ? String(toolCalls) : undefined },
  ]
  return {
    rows: [
      ...modelRow(span, t),
      ...rows.filter(({ value }) => value !== undefined),
      { label: t('trace.status'), value: span.status },
    ],
    tabs: tabsOf(span, t, span.attributes['inputs'], span.attributes['outputs']),
  }
}

function presentModel(span: SpanEntity, t: Translate): SpanPresentation {
  const { usage } = span
  return {
    rows: [
      ...modelRow(span, t),
      ...(usage ? [{ label: t('trace.tokenUsage'), content: <TokenUsage usage={usage} t={t} /> }] : []),
    ],
    tabs: tabsOf(span, t, getSpanInputs(span), getSpanOutputs(span)),
  }
}

function modelRow(span: SpanEntity, t: Translate): SpanRow[] {
  const model = resolveSpanModel(span)
  if (!model) return []
  const content = (
    <span data-ui="chat.model-row" className="flex min-w-0 items-center gap-1.5">
      <ModelAvatar model={model} size={16} />
      <span className="truncate">{model.name}</span>
    </span>
  )
  return [{ label: t('trace.model'), content }]
}

function TokenUsage({ usage, t }: { usage: NonNullable<SpanEntity['usage']>; t: Translate }) {
  const cached = usage.prompt_tokens_details?.['cached_tokens']
  const reasoning = usage.completion_tokens_details?.['reasoning_tokens']
  return (
    <span data-ui="chat.span-presenters" className="flex flex-wrap gap-x-2 tabular-nums">
      <span className="text-destructive">↑{usage.prompt_tokens}</span>/
      <span className="text-success">↓{usage.completion_tokens}</span>
      <span className="flex flex-wrap gap-x-2 text-muted-foreground">
        {Boolean(cached) && <span>{t('trace.cachedTokens', { count: cached })}</span>}
        {Boolean(reasoning) && <span>{t('trace.reasoningTokens', { count: reasoning })}</span>}
        <span>Σ {usage.total_tokens}</span>
      </span>
    </span>
  )
}
