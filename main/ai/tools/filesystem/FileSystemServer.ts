import fs from 'node:fs/promises'
import path from 'node:path'

import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../../core/application'
import { expandHome } from '../../../core/fs'
import { loggerService } from '../../../core/logger'
import { fileSystemTools } from './fileSystemTools'

const logger = loggerService.withContext('Mcp:FileSystemServer')

/** Lets models work with the files below one folder, and nowhere else. */
export class FileSystemServer {
  readonly baseDir: string
  readonly server = new Server(
    { name: 'filesystem-server', version: '2.0.0' },
    { capabilities: { tools: {} } },
  )

  constructor(baseDir?: string) {
    const given = baseDir && expandHome(baseDir)
    this.baseDir =
      given && path.isAbsolute(given) ? path.resolve(given) : application.getPath('feature.mcp.workspace')
    logger.info(
      `Using ${given === this.baseDir ? 'provided baseDir' : 'default workspace'} for filesystem MCP`,
      {
        baseDir: this.baseDir,
      },
    )
    this.registerHandlers()
    fs.mkdir(this.baseDir, { recursive: true }).catch((error: unknown) =>
      logger.error('Failed to create filesystem MCP baseDir', { baseDir: this.baseDir, error }),
    )
  }

  private registerHandlers(): void {
    this.server.setRequestHandler(ListToolsRequestSchema, () => ({
      tools: fileSystemTools.map(({ name, description, inputSchema }) => ({
        name,
        description,
        inputSchema: z.toJSONSchema(inputSchema, { io: 'input' }) as { type: 'object' },
      })),
    }))
    this.server.setRequestHandler(
      CallToolRequestSchema,
      async ({ params: { name, arguments: given } }, { signal }) => {
        try {
          const text = await this.call(name, given, signal)
          return { content: [{ type: 'text', text }] }
        } catch (error) {
          logger.error(`Tool execution error for ${name}:`, error)
          return { content: [{ type: 'text', text: `Error: ${getErrorMessage(error)}` }], isError: true }
        }
      },
    )
  }

  private async call(name: string, given: unknown, signal: AbortSignal): Promise<string> {
    const tool = fileSystemTools.find((other) => other.name === name)
    if (!tool) throw new Error(`Unknown tool: ${name}`)
    const input = tool.inputSchema.safeParse(given)
    if (!input.success) throw new Error(`Invalid arguments for ${name}: ${z.prettifyError(input.error)}`)
    return tool.run(input.data as never, { baseDir: this.baseDir, signal })
  }
}
