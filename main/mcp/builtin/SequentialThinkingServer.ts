import type { Server } from '@modelcontextprotocol/sdk/server/index.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import { getErrorMessage } from '@shared/utils/errorMessage'

import {
  createToolServer,
  defineTool,
  InvalidArgumentsError,
  textResult,
  UnknownToolError,
} from '../../ai/tools/toolServer'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('Mcp:SequentialThinking')

const required = (field: string, type: string) => ({ error: `Invalid ${field}: must be a ${type}` })
/** Taken as it comes; the model only learns what is meant. */
const optional = (type: string, description: string) => z.any().optional().meta({ type, description })
const count = (field: string, description: string) =>
  z
    .number(required(field, 'number'))
    .refine((value) => value !== 0, required(field, 'number'))
    .describe(description)

const ThoughtSchema = z.object({
  thought: z
    .string(required('thought', 'string'))
    .min(1, required('thought', 'string'))
    .describe('This step'),
  thoughtNumber: count('thoughtNumber', 'The place of this thought, beginning with 1'),
  totalThoughts: count('totalThoughts', 'How many thoughts you expect to need; may change on the way'),
  nextThoughtNeeded: z
    .boolean(required('nextThoughtNeeded', 'boolean'))
    .describe('Whether another thought follows'),
  isRevision: optional('boolean', 'Whether this reconsiders an earlier thought'),
  revisesThought: optional('integer', 'The number of the thought that is reconsidered'),
  branchFromThought: optional('integer', 'The number of the thought from which another way is tried'),
  branchId: optional('string', 'A name for that way'),
  needsMoreThoughts: optional('boolean', 'Whether the end turns out to be no end yet'),
})
type Thought = z.output<typeof ThoughtSchema>

export class SequentialThinkingServer {
  private readonly thoughtHistory: Thought[] = []
  private readonly branches = new Map<string, Thought[]>()

  processThought(given: Thought): string {
    const thought = { ...given, totalThoughts: Math.max(given.totalThoughts, given.thoughtNumber) }
    this.thoughtHistory.push(thought)
    const { branchFromThought, branchId } = thought
    if (branchFromThought && branchId) {
      const branch = this.branches.get(branchId) ?? []
      this.branches.set(branchId, [...branch, thought])
    }
    const { thoughtNumber, totalThoughts, nextThoughtNeeded } = thought
    // What it says may be private.
    logger.debug(`Thought ${thoughtNumber}/${totalThoughts}`)
    const status = {
      thought: thought.thought,
      thoughtNumber,
      totalThoughts,
      nextThoughtNeeded,
      branches: [...this.branches.keys()],
      thoughtHistoryLength: this.thoughtHistory.length,
    }
    return JSON.stringify(status, null, 2)
  }
}

/** Lets models think step by step, look back and try other ways. */
export class ThinkingServer {
  private readonly thinking = new SequentialThinkingServer()
  readonly server: Server = createToolServer('sequential-thinking-server', [this.describeTool()], {
    version: '0.2.0',
    fail,
  })

  private describeTool() {
    return defineTool({
      name: 'sequentialthinking',
      description: `Think a hard problem through in steps that can be reconsidered.

Use it to plan, to analyse, and wherever the way or its length isn't clear from the beginning. Each call is one thought:
- Begin with a guess of how many thoughts it takes, and change it whenever you know better.
- Reconsider earlier thoughts (isRevision, revisesThought) and try other ways (branchFromThought, branchId).
- Leave out what doesn't help, form a hypothesis, and check it against what you thought before.
- Set nextThoughtNeeded to false only when you are content with the answer.`,
      input: ThoughtSchema,
      call: (thought) => this.thinking.processThought(thought),
    })
  }
}

function fail(error: unknown, tool: string): CallToolResult {
  if (error instanceof UnknownToolError) return textResult(`Unknown tool: ${tool}`, true)
  const reason =
    error instanceof InvalidArgumentsError ? error.cause.issues[0]!.message : getErrorMessage(error)
  return textResult(JSON.stringify({ error: reason, status: 'failed' }, null, 2), true)
}
