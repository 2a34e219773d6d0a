import { isRecord } from '@shared/utils/isRecord'

import { customFetch } from './customFetch'
import { changeJsonBody, withBody } from './jsonBody'

/** What single services want otherwise than the SDK writes it. */

/** DashScope reads the pages that it found only when it is given the tool for it, and only while thinking. */
export const appendDashScopeWebExtractor = (body: RequestInit['body']): RequestInit['body'] =>
  changeJsonBody(body, (request) => {
    const { tools } = request
    if (!Array.isArray(tools)) return undefined
    const has = (type: string) => tools.some((tool: unknown) => isRecord(tool) && tool['type'] === type)
    if (!has('web_search') || has('web_extractor')) return undefined
    return { ...request, tools: [...tools, { type: 'web_extractor' }], enable_thinking: true }
  })

const ARK_UNSUPPORTED_INCLUDES: ReadonlySet<unknown> = new Set(['reasoning.encrypted_content'])

export const stripArkUnsupportedIncludes = (body: RequestInit['body']): RequestInit['body'] =>
  changeJsonBody(body, ({ include, ...request }) => {
    if (!Array.isArray(include)) return undefined
    const kept = include.filter((entry) => !ARK_UNSUPPORTED_INCLUDES.has(entry))
    if (kept.length === include.length) return undefined
    return kept.length ? { ...request, include: kept } : request
  })

/** Services refuse a choice among no tools. */
export const dropIdleToolChoice = (body: RequestInit['body']): RequestInit['body'] =>
  changeJsonBody(body, ({ tool_choice: choice, ...request }) =>
    choice !== undefined && Array.isArray(request['tools']) && request['tools'].length === 0
      ? request
      : undefined,
  )

/** Voyage refuses fields that it doesn't know. */
const useVoyageWords = (body: RequestInit['body']): RequestInit['body'] =>
  changeJsonBody(body, ({ encoding_format: _usual, top_n: top_k, ...request }) => ({ ...request, top_k }))

export const dashScopeFetch = withBody(customFetch, appendDashScopeWebExtractor)
export const arkFetch = withBody(customFetch, stripArkUnsupportedIncludes)
export const voyageFetch = withBody(customFetch, useVoyageWords)
