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

/** Schema for routes without input or output. */
export const nothing = z.void()

export type RouteTable = Record<string, RouteDefinition>

export interface HandlerContext {
  /** The window manager's id of the calling window; null when the page belongs to no managed window. */
  senderId: string | null
}

/** Types of the handlers for a table of routes. */
export type HandlersOf<Table extends RouteTable> = {
  [Route in keyof Table]: (
    input: z.output<Table[Route]['input']>,
    context: HandlerContext,
  ) => z.input<Table[Route]['output']> | Promise<z.input<Table[Route]['output']>>
}
