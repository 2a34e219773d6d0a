import type { Tool } from 'ai'
import { z } from 'zod'

import { makeEntitiesCodec } from '../../ai/context/codecs'
import { getToolCallContext } from '../../ai/tools/requestContext'
import type { ServerTool } from '../../ai/tools/toolServer'
import { registry, type ToolEntry, type ToolScope } from '../../ai/tools/ToolRegistry'
import { listKnowledgeBases, manageKnowledge, readOrGrepConcept, readTree, searchKnowledge } from './lookup'

/** The knowledge bases as tools: for chats in their registry, for agents as tools of a server. */

interface KnowledgeTool<Input extends z.ZodObject = z.ZodObject> {
  name: string
  /** For models that look for tools. */
  summary: string
  /** For the model that calls it. */
  description: string
  input: Input
  /** Changes something, so that the person is asked before. */
  needsApproval?: boolean
  run(input: z.output<Input>, allowedIds: readonly string[]): object | string | Promise<object | string>
}

const define = <Input extends z.ZodObject>(tool: KnowledgeTool<Input>) => tool as unknown as KnowledgeTool

/** Models that fill in every field leave those empty that they don't mean. */
const optionalText = (what: string) => z.string().default('').describe(`${what}; "" if not needed`)
const optionalNumber = (what: string) => z.number().default(0).describe(`${what}; 0 if not needed`)

const CITE = 'Cite what you use as [cite:ID] with its exact id.'

const TOOLS: readonly KnowledgeTool[] = [
  define({
    name: 'kb_search',
    summary: "Search the user's private knowledge base",
    description: `Search the user's own documents. Returns the passages that fit best, each with an \`id\`, the \`conceptId\` of its document and its text. Ask in the words that the documents would use, in their language. ${CITE} Read more of a document with kb_read.`,
    input: z.object({
      query: z.string().min(1).describe('What to look for: a question or its key words'),
      baseIds: z.array(z.string()).default([]).describe('Ids of the knowledge bases to search; [] for all'),
    }),
    run: searchKnowledge,
  }),
  define({
    name: 'kb_read',
    summary: 'Read a knowledge base document by its Concept ID, or grep within it',
    description: `Read a document of a knowledge base, by the \`baseId\` and \`conceptId\` that kb_search gives. With a \`pattern\` it gives the places in the document that match; otherwise the text from \`charStart\` on, as much as fits. ${CITE}`,
    input: z.object({
      baseId: z.string(),
      conceptId: z.string(),
      charStart: optionalNumber('First character to read'),
      charEnd: optionalNumber('Where to stop'),
      pattern: optionalText('Regular expression to look for, line by line'),
      ignoreCase: z.boolean().default(true).describe('Whether capitals and small letters are the same'),
      maxMatches: optionalNumber('The most matches to give'),
    }),
    run: ({ charEnd, pattern, maxMatches, ...input }, allowedIds) =>
      readOrGrepConcept(
        {
          ...input,
          charEnd: charEnd || undefined,
          pattern: pattern || undefined,
          maxMatches: maxMatches || undefined,
        },
        allowedIds,
      ),
  }),
  define({
    name: 'kb_list',
    summary: 'List the knowledge bases, or the documents of one',
    description:
      'List the knowledge bases that can be searched, each with some of its sources. With a `baseId` it gives the folders and documents of that base instead.',
    input: z.object({
      baseId: optionalText('The base whose documents to list'),
      query: optionalText('A part of the name, or of a source'),
      groupId: optionalText('Only the bases of this group'),
    }),
    run: ({ baseId, query, groupId }, allowedIds) =>
      baseId ? readTree({ baseId }, allowedIds) : listKnowledgeBases({ query, groupId }, allowedIds),
  }),
  define({
    name: 'kb_manage',
    summary: 'Add, delete, or re-index documents in a knowledge base (requires approval)',
    description:
      'Change what a knowledge base holds, when the user wants that. "add" takes a local file, a web page or a note; "delete" removes documents; "refresh" indexes them anew.',
    input: z.object({
      baseId: z.string(),
      action: z.enum(['add', 'delete', 'refresh']),
      type: z.enum(['none', 'file', 'url', 'note']).default('none').describe('What to add'),
      path: optionalText('Absolute path of the file to add'),
      url: optionalText('Address of the web page to add'),
      content: optionalText('Text of the note to add'),
      title: optionalText('Title of the note to add'),
      conceptIds: z.array(z.string()).default([]).describe('Documents to delete or to index anew'),
    }),
    needsApproval: true,
    run: ({ type, ...input }, allowedIds) =>
      manageKnowledge({ ...input, type: type === 'none' ? undefined : type }, allowedIds),
  }),
]

/** Hands the tools to the chats; what comes back takes them away. */
export function registerKnowledgeTools(): () => void {
  for (const tool of TOOLS) registry.register(toEntry(tool))
  return () => {
    for (const { name } of TOOLS) registry.deregister(name)
  }
}

const applies = ({ hasAnyKnowledgeBase, knowledgeBaseIds }: ToolScope) =>
  hasAnyKnowledgeBase && knowledgeBaseIds.length > 0

function toEntry({ name, summary, description, input, needsApproval, run }: KnowledgeTool): ToolEntry {
  const tool: Tool<Record<string, unknown>, object | string> = {
    description,
    inputSchema: input,
    needsApproval,
    execute: async (given, options) => run(given, getToolCallContext(options).request.knowledgeBaseIds ?? []),
    toModelOutput: ({ output }) =>
      typeof output === 'string' ? { type: 'text', value: output } : { type: 'json', value: output as never },
  }
  const codec = name === 'kb_search' ? { codec: makeEntitiesCodec({ contentKey: 'content' }) } : {}
  return {
    name,
    namespace: 'kb',
    description: summary,
    defer: 'never',
    tool: tool as Tool,
    applies,
    ...codec,
  }
}

/**
 * The same for the server of an agent. `getAllowedIds` tells at each call which bases the agent may touch: an empty list
 * for all, null for none.
 */
export const createKnowledgeServerTools = (getAllowedIds: () => readonly string[] | null): ServerTool[] =>
  TOOLS.map(({ name, description, input, run }) => ({
    name,
    description,
    input,
    async call(given: never) {
      const allowedIds = getAllowedIds()
      if (!allowedIds) {
        const text = `Tool unavailable: ${name} (no knowledge base in scope)`
        return { content: [{ type: 'text' as const, text }], isError: true }
      }
      const output = await run(given, allowedIds)
      return typeof output === 'string' ? output : JSON.stringify(output)
    },
  }))
