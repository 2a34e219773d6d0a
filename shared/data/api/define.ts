export type HttpMethod = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** What one method of a path takes and answers. `query` and `body` are what a page may send. */
export interface Endpoint {
  query?: unknown
  body?: unknown
  response: unknown
}

export type ApiTable = { [Path: string]: { [Method in HttpMethod]?: Endpoint } }

type Segment<Path extends string> = Path extends `${infer Head}/${infer Tail}`
  ? Segment<Head> | Segment<Tail>
  : Path extends `:${infer Name}*`
    ? Name
    : Path extends `:${infer Name}`
      ? Name
      : never

/** "/topics/:topicId/messages" gives { topicId: string }. */
export type PathParams<Path extends string> = { [Name in Segment<Path>]: string }

export interface HandlerRequest<Path extends string> {
  params: PathParams<Path>
  /** Unchecked: the handler parses it with the route's schema. */
  query: unknown
  body: unknown
}

/** A result that names its own status instead of the one its method implies. */
export interface CustomStatusResult<Data> {
  status: number
  data?: Data
}

type Result<Data> = Data | CustomStatusResult<Data>

/** The handlers that a table of endpoints asks for. */
export type HandlersFor<Table> = {
  [Path in keyof Table & string]: {
    [Method in keyof Table[Path]]: Table[Path][Method] extends { response: infer Data }
      ? (request: HandlerRequest<Path>) => Result<Data> | Promise<Result<Data>>
      : never
  }
}
