import { z } from 'zod'

/** One typed route between the pages and the main process. */
interface RouteDefinition<Input extends z.ZodType = z.ZodType, Output extends z.ZodType = z.ZodType> {
  input: Input
  output: Output
}

export function defineRoute<Input extends z.ZodType, Output extends z.ZodType>(
  definition: RouteDefinition<Input, Output>,
): RouteDefinition<Input, Output> {
  return definition
}

/** For routes that take or answer nothing. */
export const nothing = z.void()

export type RouteTable = Record<string, RouteDefinition>

export interface HandlerContext {
  /** The window manager's id of the calling window; null when the page belongs to no managed window. */
  senderId: string | null
}

/** The handlers that a table of routes asks for. */
export type HandlersOf<Table extends RouteTable> = {
  [Route in keyof Table]: (
    input: z.output<Table[Route]['input']>,
    context: HandlerContext,
  ) => z.input<Table[Route]['output']> | Promise<z.input<Table[Route]['output']>>
}
