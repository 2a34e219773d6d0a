import type { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { type CallToolResult, ErrorCode } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import { getErrorMessage } from '@shared/utils/errorMessage'

import {
  createToolServer,
  defineTool,
  InvalidArgumentsError,
  RequestError,
  type ServerTool,
  textResult,
  UnknownToolError,
} from '../../../ai/tools/toolServer'
import { loggerService } from '../../../core/logger'
import { CdpBrowserController, findRoot } from './CdpBrowserController'
import { SNAPSHOT_SCRIPT } from './snapshotScript'

const logger = loggerService.withContext('Mcp:Browser')

const SNAPSHOT_TIMEOUT_MS = 10_000

/** Lets models open pages, read them, look at them and run scripts in them. */
export class BrowserServer {
  private readonly controller = new CdpBrowserController()
  readonly server: Server = createToolServer('@zentri/browser', describeTools(this.controller), {
    version: '0.1.0',
    fail,
  })

  constructor() {
    this.server.onclose = () => {
      this.controller.dispose().catch((error: unknown) => logger.error('Failed to close the browser', error))
    }
  }
}

// ---- what tools take --------------------------------------------------------------------------------------------

const privateMode = z
  .boolean()
  .optional()
  .describe('Use the private window, which has cookies of its own and forgets them when it closes')
const tabId = z.string().optional().describe('The tab; without it, the active one')
const selector = z.string().optional().describe('A CSS selector: only the first element that fits')
const maxChars = z.int().min(1).optional().describe('Cut longer texts after so many characters')
const timeout = z.int().min(100).max(120_000).optional().describe('How long to wait, in milliseconds')

const OpenSchema = z.object({
  url: z.string().describe('The address, with http or https'),
  format: z
    .enum(['markdown', 'txt', 'json', 'html'])
    .optional()
    .describe('Also answer what the page says, in this form'),
  selector,
  maxChars,
  timeout,
  privateMode,
  newTab: z.boolean().optional().describe('Keep the page that is open, and use another tab'),
  showWindow: z.boolean().optional().describe('Let the person see the window'),
})
const ExecuteSchema = z.object({
  code: z.string().describe('A JavaScript expression; a promise is awaited'),
  timeout,
  privateMode,
  tabId,
})
const ScreenshotSchema = z.object({
  fullPage: z.boolean().optional().describe('Also what has to be scrolled to'),
  format: z.enum(['png', 'jpeg']).optional(),
  quality: z.int().min(0).max(100).optional().describe('Of a JPEG'),
  privateMode,
  tabId,
})
const SnapshotSchema = z.object({ selector, maxChars, privateMode, tabId })
const ListTabsSchema = z.object({ privateMode })
const SwitchTabSchema = z.object({ tabId: z.string(), privateMode })
const CloseTabSchema = SwitchTabSchema
const ResetSchema = z.object({ privateMode, tabId })

// ---- what they do -----------------------------------------------------------------------------------------------

const describeTools = (controller: CdpBrowserController): ServerTool[] => [
  defineTool({
    name: 'open',
    description:
      'Open a page of the public web in the browser. With a format it also answers what the page says; else its address and title.',
    input: OpenSchema,
    async call({ format, selector: root, maxChars: most, ...options }) {
      if (!format) return JSON.stringify(await controller.open(options.url, options))
      const { tabId: id, content } = await controller.fetch(options.url, {
        ...options,
        format,
        selector: root,
      })
      return JSON.stringify({
        tabId: id,
        content: typeof content === 'string' ? cut(content, most) : content,
      })
    },
  }),
  defineTool({
    name: 'execute',
    description:
      'Run JavaScript in the page that is open and answer its value: to read something exactly, to click, to fill in.',
    input: ExecuteSchema,
    call: async ({ code, ...options }) => toText(await controller.execute(code, options)),
  }),
  defineTool({
    name: 'screenshot',
    description: 'Take a picture of the page that is open.',
    input: ScreenshotSchema,
    async call({ privateMode: mode, tabId: id, ...options }): Promise<CallToolResult> {
      const data = await controller.screenshot(options, { privateMode: mode, tabId: id })
      const mimeType = options.format === 'jpeg' ? 'image/jpeg' : 'image/png'
      return { content: [{ type: 'image', data, mimeType }] }
    },
  }),
  defineTool({
    name: 'snapshot',
    description:
      'Read what the page that is open shows now: texts, links, buttons and fields, each on a line of its own.',
    input: SnapshotSchema,
    async call({ selector: root, maxChars: most, ...choice }) {
      const code = SNAPSHOT_SCRIPT.replace('ROOT_ELEMENT', () => findRoot(root))
      return cut(toText(await controller.execute(code, { ...choice, timeout: SNAPSHOT_TIMEOUT_MS })), most)
    },
  }),
  defineTool({
    name: 'list_tabs',
    description: 'List the open tabs.',
    input: ListTabsSchema,
    call: async ({ privateMode: mode }) => JSON.stringify(await controller.listTabs(mode)),
  }),
  defineTool({
    name: 'switch_tab',
    description: 'Make another tab the active one.',
    input: SwitchTabSchema,
    async call({ tabId: id, privateMode: mode = false }) {
      await controller.switchTab(mode, id)
      return JSON.stringify({ switched: id })
    },
  }),
  defineTool({
    name: 'close_tab',
    description: 'Close a tab.',
    input: CloseTabSchema,
    async call({ tabId: id, privateMode: mode = false }) {
      await controller.closeTab(mode, id)
      return JSON.stringify({ closed: id })
    },
  }),
  defineTool({
    name: 'reset',
    description:
      'Close a tab, or with a mode alone its window, or without anything the whole browser. Do it when you have finished.',
    input: ResetSchema,
    async call({ privateMode: mode, tabId: id }) {
      await controller.reset(mode, id)
      return 'reset'
    },
  }),
]

const FAULTS: Readonly<Record<string, string>> = {
  open: 'Open failed',
  execute: 'Execute failed',
  screenshot: 'Screenshot failed',
  snapshot: 'Snapshot failed',
  list_tabs: 'List tabs failed',
  switch_tab: 'Switch tab failed',
  close_tab: 'Close tab failed',
  reset: 'Reset failed',
}

function fail(error: unknown, tool: string): CallToolResult {
  if (error instanceof UnknownToolError) throw new RequestError(ErrorCode.MethodNotFound, 'Tool not found')
  if (error instanceof InvalidArgumentsError && tool === 'execute') throw error
  logger.error(FAULTS[tool]!, error)
  return textResult(getErrorMessage(error), true)
}

const toText = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value))

const cut = (text: string, maxChars = Infinity): string =>
  text.length > maxChars ? `${text.slice(0, maxChars)}\n... [truncated at ${maxChars} chars]` : text
