import { z } from 'zod'

import { serializeError } from '@shared/ai/serializedError'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { agentService } from '../../data/agent/AgentService'
import { createToolServer, defineTool } from '../../ai/tools/toolServer'
import { assertAgentDataDirectory, ensureAgentDataDirectory } from '../dataDirectory'
import type { SessionContext } from '../settings/SessionContext'
import { appendToJournal, replaceFacts, searchJournal } from './agentMemory'

const logger = loggerService.withContext('AgentMemory')

const DESCRIPTION = `Your memory. It lies in your own data directory and is there in every session and workspace.

- "update" overwrites memory/FACT.md with \`content\`: durable knowledge and decisions. Write all of it: what you leave out is forgotten.
- "append" adds \`text\` to the journal (memory/JOURNAL.jsonl): events, completed tasks, notes of a session.
- "search" looks through the journal, the newest entries first.

Write to FACT.md only what will still matter in six months; append everything else.`

const text = z.string().default('')

/** Every call reads the disk anew, so that the sessions of an agent share one memory. */
export async function createMemoryServer({ agent: { id } }: SessionContext) {
  const root = application.getPath('feature.agents.data')
  // An agent without a sound memory works on; each call says what is wrong with it.
  await ensureAgentDataDirectory(root, id).catch((error: unknown) =>
    logger.warn('The folder of an agent can not be used', { id }, serializeError(error)),
  )
  return createToolServer('agent-memory', [
    defineTool({
      name: 'memory',
      description: DESCRIPTION,
      input: z.object({
        action: z.enum(['update', 'append', 'search']),
        content: text.describe('For "update": the whole new text of FACT.md, in Markdown'),
        text: text.describe('For "append": what to remember'),
        tags: z.array(z.string()).default([]).describe('For "append"'),
        query: text.describe('For "search": a part of the text, in any letter case'),
        tag: text.describe('For "search": only entries with this tag'),
        limit: z.number().int().default(20).describe('For "search": the most entries to give'),
      }),
      async call({ action, content, text, tags, ...search }) {
        if (!agentService.getAgent(id)) throw new Error(`Agent not found: ${id}`)
        const dataPath = await assertAgentDataDirectory(root, id)
        if (action === 'update') {
          if (!content) throw new Error("'content' is required for update action")
          await replaceFacts(dataPath, content)
          return 'Memory updated.'
        }
        if (action === 'append') {
          if (!text) throw new Error("'text' is required for append action")
          const { ts } = await appendToJournal(dataPath, { text, tags })
          return `Journal entry added at ${ts}.`
        }
        const limit = Math.max(1, search.limit || 20)
        const entries = await searchJournal(dataPath, { ...search, limit })
        if (!entries) return 'No journal entries found.'
        return entries.length > 0 ? JSON.stringify(entries, null, 2) : 'No matching journal entries found.'
      },
    }),
  ])
}
