import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import {
  GENERATE_IMAGE_DESCRIPTION,
  generateImageFromPrompt,
  paintingModelOutput,
  resolveConfiguredPaintingModel,
} from '../../ai/images/generateImageTool'
import { buildGenerateImageToolSchema } from '../../ai/images/imageToolSchema'
import { webFetchTool, webLookupModelOutput, webSearchTool } from '../../ai/tools/builtin/webTools'
import { createToolServer, defineTool, type ServerTool } from '../../ai/tools/toolServer'
import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { agentService } from '../../data/agent/AgentService'
import { fetchWeb, searchWeb } from '../../web/search/lookups'
import type { SessionContext } from '../settings/SessionContext'
import { CLI_TOOLS } from './cliTools'
import { createConfigTool } from './configTool'
import { createCronTool } from './cronTool'
import { createDocumentTools } from './documentTools'
import { createNotifyTool } from './notifyTool'

const logger = loggerService.withContext('BuiltinTools')

/** What every agent can do besides what its program brings. */
export const createBuiltinToolServer = (context: SessionContext) =>
  createToolServer('zentri-tools', [
    ...WEB_TOOLS,
    reportArtifacts,
    createGenerateImageTool(),
    ...createKnowledgeTools(context),
    createCronTool(context),
    createNotifyTool(context),
    createConfigTool(context.agent.id),
    ...CLI_TOOLS,
    ...createDocumentTools(context),
  ])

const WEB_TOOLS = [
  defineTool({
    name: 'web_search',
    description: webSearchTool.description,
    input: webSearchTool.inputSchema,
    call: async ({ query }, { signal }) => toMcpResult(webLookupModelOutput(await searchWeb(query, signal))),
  }),
  defineTool({
    name: 'web_fetch',
    description: webFetchTool.description,
    input: webFetchTool.inputSchema,
    call: async ({ urls }, { signal }) => toMcpResult(webLookupModelOutput(await fetchWeb(urls, signal))),
  }),
]

function toMcpResult({ type, value }: ReturnType<typeof webLookupModelOutput>): CallToolResult {
  const text = typeof value === 'string' ? value : JSON.stringify(value)
  return { content: [{ type: 'text', text }], ...(type === 'error-text' && { isError: true }) }
}

/** The conversation shows the files; the call itself is all that is kept. */
const reportArtifacts = defineTool({
  name: 'report_artifacts',
  description:
    'Show the user the files that you have made for them. Call it once, at the end of the task, with the final files alone.',
  input: z.object({
    artifacts: z.array(
      z.object({
        path: z.string().describe('The file, relative to the workspace or absolute'),
        description: z.string().optional().describe('What it is, in a few words'),
      }),
    ),
    summary: z.string().optional().describe('One line about all of them'),
  }),
  call: ({ artifacts }) => `Recorded ${artifacts.length} artifact(s).`,
})

/** The painting model is the one that is chosen when the program starts; a later choice counts from the next start. */
function createGenerateImageTool(): ServerTool {
  const model = resolveConfiguredPaintingModel()
  return defineTool({
    name: 'generate_image',
    description: GENERATE_IMAGE_DESCRIPTION,
    input: buildGenerateImageToolSchema(model?.support),
    async call(input, { signal }) {
      const output = await generateImageFromPrompt(input, signal, model ?? resolveConfiguredPaintingModel())
      const text = { type: 'text' as const, text: paintingModelOutput(output).value }
      if ('error' in output) return { content: [text] }
      const images: CallToolResult['content'] = []
      for (const { id } of output) {
        signal.throwIfAborted()
        try {
          const { content: data, mime } = await application
            .get('FileManager')
            .read(id, { encoding: 'base64' })
          images.push({ type: 'image', data, mimeType: mime })
        } catch (error) {
          logger.warn('Failed to read generated image for inline rendering', { id, error })
        }
      }
      return { content: [text, ...images] }
    },
  })
}

/** The assistant that explains the application may look everywhere. */
function createKnowledgeTools({ agent: { id }, knowledgeBaseIds }: SessionContext): ServerTool[] {
  const getAllowedIds = () => {
    const agent = agentService.getAgent(id)
    if (agent?.configuration?.builtin_role === 'assistant') return []
    const allowed = knowledgeBaseIds.filter((baseId) => agent?.knowledgeBaseIds.includes(baseId))
    return allowed.length > 0 ? allowed : null
  }
  return getAllowedIds() ? application.get('KnowledgeService').createServerTools(getAllowedIds) : []
}
