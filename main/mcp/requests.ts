import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js'
import {
  ErrorCode,
  LoggingMessageNotificationSchema,
  McpError,
  PromptListChangedNotificationSchema,
  ResourceListChangedNotificationSchema,
  ResourceUpdatedNotificationSchema,
  ToolListChangedNotificationSchema,
} from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import { recordsOf } from '@shared/utils/isRecord'

/** What is asked of servers. Their answers are taken loosely: one odd tool must not hide the others. */

/** Nobody has more pages; a server that never comes to an end does. */
const MAX_PAGES = 100

const listOf = <Key extends string>(field: Key) =>
  z.looseObject({
    [field]: z.unknown().transform(recordsOf),
    nextCursor: z.string().optional().catch(undefined),
  })

type Listed = Record<string, unknown>

async function listAll(client: Client, method: string, field: string): Promise<Listed[]> {
  const items: Listed[] = []
  let cursor: string | undefined
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const params = cursor === undefined ? {} : { cursor }
    const answer = await client.request({ method, params } as never, listOf(field))
    items.push(...(answer[field] as Listed[]))
    if (!answer.nextCursor || answer.nextCursor === cursor) break
    cursor = answer.nextCursor as string
  }
  return items
}

export const requestTools = (client: Client) => listAll(client, 'tools/list', 'tools')
export const requestPrompts = (client: Client) => listAll(client, 'prompts/list', 'prompts')
export const requestResources = (client: Client) => listAll(client, 'resources/list', 'resources')

/**
 * Most servers send each result twice, the second time for programs (`structuredContent`). Models read one of them: the
 * second where the first says nothing.
 */
const CallResult = z
  .looseObject({ content: z.unknown(), isError: z.boolean().optional() })
  .transform(({ content, isError, structuredContent, ...others }) => {
    if (recordsOf(content).some(({ type, text }) => type !== 'text' || text)) return { content, isError }
    if (structuredContent === undefined) return { content, isError, ...others }
    return { content: [{ type: 'text', text: JSON.stringify(structuredContent) }], isError }
  })

export const requestToolCall = (client: Client, name: string, args: Listed, options: RequestOptions) =>
  client.request({ method: 'tools/call', params: { name, arguments: args } }, CallResult, options)

/** The server doesn't know such things at all. */
export const isUnknownMethod = (error: unknown): boolean =>
  error instanceof McpError && error.code === Number(ErrorCode.MethodNotFound)

/** Not as an MCP server does. The SDK reads answers with the smaller half of zod, whose errors are no `ZodError`. */
export const isWrongAnswer = (error: unknown): boolean => error instanceof z.core.$ZodError

/** The server answers, if only with a refusal; otherwise the connection itself is broken. */
export const isAnswered = (error: unknown): boolean =>
  error instanceof McpError || isWrongAnswer(error) || (error as Error)?.name === 'AbortError'

/** A remote server has forgotten the session, and did nothing. Not all say so with the status that is meant for it. */
export function isSessionLost(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { code, message } = error as Error & { code?: unknown }
  const isRefused = code === 400 || /\(HTTP 40[04]\)/.test(message)
  return code === 404 || (isRefused && /session/i.test(message))
}

export interface Notices {
  toolsChanged(): void
  promptsChanged(): void
  resourcesChanged(): void
  resourceUpdated(uri: string): void
  said(message: { level: string; data: unknown; logger?: string }): void
}

export function listenTo(client: Client, notices: Notices): void {
  client.setNotificationHandler(ToolListChangedNotificationSchema, notices.toolsChanged)
  client.setNotificationHandler(PromptListChangedNotificationSchema, notices.promptsChanged)
  client.setNotificationHandler(ResourceListChangedNotificationSchema, notices.resourcesChanged)
  client.setNotificationHandler(ResourceUpdatedNotificationSchema, ({ params }) =>
    notices.resourceUpdated(params.uri),
  )
  client.setNotificationHandler(LoggingMessageNotificationSchema, ({ params }) => notices.said(params))
}
