import type { ApiTable, Endpoint, HandlersFor, HttpMethod } from '@shared/data/api/define'
import { toDataApiError } from '@shared/data/api/errors'
import type { z } from 'zod'

/** A handler as the server calls it: with whatever the page sent. */
export type ApiHandler = (request: {
  params: Record<string, string>
  query?: unknown
  body?: unknown
}) => unknown

export type ApiHandlers = Record<string, { [Method in HttpMethod]?: ApiHandler }>

/**
 * Joins a table of paths with its handlers. Query and body are checked against the table's schemas first, so
 * a handler takes what it declares and only passes it on to a data service.
 */
export function implementApi<const Table extends ApiTable>(
  table: Table,
  handlers: HandlersFor<Table>,
): { [Path in keyof Table]: Record<keyof Table[Path], ApiHandler> } {
  const implemented: ApiHandlers = {}
  for (const [path, methods] of Object.entries(table)) {
    const ofPath = (handlers as Record<string, Record<string, (request: unknown) => unknown>>)[path]!
    implemented[path] = Object.fromEntries(
      Object.entries(methods).map(([method, endpoint]) => [method, checkFirst(endpoint, ofPath[method]!)]),
    )
  }
  return implemented as ReturnType<typeof implementApi<Table>>
}

function checkFirst(endpoint: Endpoint, handler: (request: unknown) => unknown): ApiHandler {
  const { query, body } = endpoint
  return (request) =>
    handler({
      params: request.params,
      query: query && parse(query, request.query, endpoint),
      body: body && parse(body, request.body, endpoint),
    })
}

function parse(schema: z.ZodType, value: unknown, { plainErrors }: Endpoint): unknown {
  const checked = schema.safeParse(value ?? {})
  if (checked.success) return checked.data
  // The server names the request in errors that it has to convert itself.
  throw plainErrors ? toDataApiError(checked.error) : checked.error
}
