import { z } from 'zod'

import type { CustomStatusResult } from './errors'

export type HttpMethod = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** What one method of a path takes and answers. The server checks query and body before the handler runs. */
export interface Endpoint {
  query?: z.ZodType
  body?: z.ZodType
  /** Used for its type only: the responses of our own services aren't validated. */
  response: z.ZodType
  /** Validation errors say "Validation failed" without the request's path, for pages that show the message. */
  plainErrors?: true
}

/**
 * The paths of one resource: pages and handlers take their types from this table. A segment ":name" stands
 * for any one segment, ":name*" for one or more; a literal path wins over both.
 */
export type ApiTable = Record<string, { [Method in HttpMethod]?: Endpoint }>

/** Response schema of endpoints that return nothing. */
export const nothing = z.void()

/** Response type of an endpoint, written where a schema is expected. */
export const answer = <Data>() => z.custom<Data>()

/** One page of a list; without `nextCursor` it is the last one. */
export interface CursorPage<Item> {
  items: Item[]
  nextCursor?: string
}

// ---- types for pages ----------------------------------------------------------------------------------

type Segment<Path extends string> = Path extends `${infer Head}/${infer Tail}`
  ? Segment<Head> | Segment<Tail>
  : Path extends `:${infer Name}*`
    ? Name
    : Path extends `:${infer Name}`
      ? Name
      : never

/** "/topics/:topicId/messages" gives { topicId: string }. */
export type PathParams<Path extends string> = { [Name in Segment<Path>]: string }

export type QueryOf<E> = E extends { query: infer Schema extends z.ZodType } ? z.input<Schema> : undefined
export type BodyOf<E> = E extends { body: infer Schema extends z.ZodType } ? z.input<Schema> : undefined
export type ResponseOf<E> = E extends { response: infer Schema extends z.ZodType } ? z.output<Schema> : never

// ---- types for handlers -------------------------------------------------------------------------------

type Checked<E, Field extends 'query' | 'body'> =
  E extends Record<Field, infer Schema extends z.ZodType> ? z.output<Schema> : undefined

interface HandlerRequest<Path extends string, E> {
  params: PathParams<Path>
  query: Checked<E, 'query'>
  body: Checked<E, 'body'>
}

type Result<Data> = Data | CustomStatusResult<Data>

/** Types of the handlers for all endpoints of a table. */
export type HandlersFor<Table> = {
  [Path in keyof Table & string]: {
    [Method in keyof Table[Path]]: (
      request: HandlerRequest<Path, Table[Path][Method]>,
    ) => Result<ResponseOf<Table[Path][Method]>> | Promise<Result<ResponseOf<Table[Path][Method]>>>
  }
}
