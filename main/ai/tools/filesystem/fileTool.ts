import type { z } from 'zod'

interface FileToolContext {
  /** The folder that no tool leaves. */
  baseDir: string
  signal?: AbortSignal
}

interface FileTool<Input extends z.ZodType = z.ZodType> {
  name: string
  description: string
  inputSchema: Input
  /** Answers what the model reads; fails with a message for it. */
  run(input: z.output<Input>, context: FileToolContext): Promise<string>
}

export const defineFileTool = <Input extends z.ZodType>(tool: FileTool<Input>): FileTool<Input> => tool

export const CONFINED = 'Paths must resolve within the workspace root.'
export const MAX_RESULTS = 100
