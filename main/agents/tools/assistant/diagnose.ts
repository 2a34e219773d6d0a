import os from 'node:os'
import fs from 'node:fs/promises'
import path from 'node:path'

import { app } from '@runtime'
import { z } from 'zod'

import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'

import { defineTool } from '../../../ai/tools/toolServer'
import { application } from '../../../core/application'
import { bootConfigService } from '../../../core/bootConfig'
import { isPathInside } from '../../../core/fs'
import { isDev } from '../../../core/platform'
import { PROGRAM_NAME, PROGRAM_ROOT, PROGRAM_VERSION } from '../../../core/program'
import { mcpServerService } from '../../../data/mcp/McpServerService'
import { providerService } from '../../../data/provider/ProviderService'
import { nearestExistingRealPath } from '../../../files/pathGuards'

interface Question {
  providerId: string
  lines: number
  filePath: string
}

/** Looks into the state of the application. Keys, passwords and what addresses may carry of them stay out of it. */
export const diagnoseTool = defineTool({
  name: 'diagnose',
  description: `Look into the application when something goes wrong.

- "info": version, paths, system; "config": the main settings
- "providers": the model services; "health": whether the one of \`provider_id\` can be reached
- "mcp_status": the MCP servers that are set up
- "logs": the end of the log; "errors": its errors and warnings
- "read_source": a file or folder (\`file_path\`) of the application's own program`,
  input: z.object({
    action: z.enum(['info', 'providers', 'health', 'logs', 'errors', 'mcp_status', 'config', 'read_source']),
    provider_id: z.string().default('').describe('For "health"'),
    lines: z.number().default(0).describe('For "logs", "errors" and "read_source"; 0 for the usual number'),
    file_path: z.string().default('').describe('For "read_source"'),
  }),
  async call({ action, provider_id: providerId, lines, file_path: filePath }) {
    const answer = await ACTIONS[action]({ providerId, lines, filePath })
    return typeof answer === 'string' ? answer : JSON.stringify(answer, null, 2)
  },
})

const ACTIONS = {
  info: describeProgram,
  providers: describeProviders,
  health: checkHealth,
  logs: readLog,
  errors: readErrors,
  mcp_status: describeMcpServers,
  config: describeConfig,
  read_source: readSource,
} satisfies Record<string, (question: Question) => unknown>

// ---- what is set up -------------------------------------------------------------------------------------

function describeProgram() {
  const inGigabytes = (bytes: number) => `${Math.round(bytes / 1024 ** 3)}GB`
  return {
    app: { version: PROGRAM_VERSION, name: PROGRAM_NAME, isPackaged: !isDev, locale: app.getLocale() },
    paths: {
      userData: application.getPath('app.userdata'),
      logs: application.getPath('app.logs'),
      temp: application.getPath('sys.temp'),
    },
    runtime: { node: process.versions.node, v8: process.versions.v8 },
    system: {
      platform: os.platform(),
      release: os.release(),
      arch: os.arch(),
      totalMemory: inGigabytes(os.totalmem()),
      freeMemory: inGigabytes(os.freemem()),
      cpus: os.cpus().length,
      hostname: os.hostname(),
    },
  }
}

function describeProviders() {
  const providers = providerService.list()
  return {
    providerCount: providers.length,
    providers: providers.map((provider) => ({
      id: provider.id,
      name: provider.name,
      authType: provider.authType,
      endpoints: Object.keys(provider.endpointConfigs ?? {}),
      defaultChatEndpoint: provider.defaultChatEndpoint ?? null,
      hasApiKey: providerService.getApiKeys(provider.id).length > 0,
      enabled: provider.isEnabled,
    })),
  }
}

function describeMcpServers() {
  const { items } = mcpServerService.list()
  return {
    serverCount: items.length,
    servers: items.map(({ id, name, type, isActive, command, baseUrl }) => ({
      id,
      name,
      type: type ?? 'stdio',
      isActive,
      command,
      ...(baseUrl && { baseUrl: redactUrlToOrigin(baseUrl) }),
    })),
  }
}

function describeConfig() {
  const preferences = application.get('PreferenceService')
  const proxy = preferences.get('app.proxy.url')
  return {
    language: preferences.get('app.language'),
    theme: preferences.get('ui.theme_mode'),
    proxy: proxy && redactUrlToOrigin(proxy),
    zoomFactor: preferences.get('app.zoom_factor'),
    defaultModel: describeModelId(preferences.get('chat.default_model_id')),
    topicNamingModel: describeModelId(preferences.get('topic.naming.model_id')),
    tray: preferences.get('app.tray.enabled'),
    trayOnClose: preferences.get('app.tray.on_close'),
    launchToTray: preferences.get('app.tray.on_launch'),
    autoUpdate: preferences.get('app.dist.auto_update.enabled'),
    enableQuickAssistant: preferences.get('feature.quick_assistant.enabled'),
    selectionAssistantEnabled: preferences.get('feature.selection.enabled'),
    enableDeveloperMode: preferences.get('app.developer_mode.enabled'),
    disableHardwareAcceleration: bootConfigService.get('app.disable_hardware_acceleration'),
  }
}

function describeModelId(id: string | null) {
  if (!id) return null
  if (!isUniqueModelId(id)) return { id, provider: '(unparseable)', modelId: '' }
  const { providerId, modelId } = parseUniqueModelId(id)
  return { id, provider: providerId, modelId }
}

/** Addresses may carry keys behind the host, and names and passwords before it. */
export function redactUrlToOrigin(text: string): string {
  const wanted = text.trim()
  const hasScheme = /^[a-z][a-z\d+.-]*:\/\//i.test(wanted)
  const url = URL.parse(hasScheme ? wanted : `http://${wanted.replace(/^\/\//, '')}`)
  if (!wanted || !url?.host) return 'configured'
  return hasScheme ? `${url.protocol}//${url.host}` : url.host
}

// ---- whether a provider can be reached --------------------------------------------------------------------

const HEALTH_CACHE_TTL = 60_000
const PROBE_TIMEOUT_MS = 10_000
const healthCache = new Map<string, { result: object; timestamp: number }>()

async function checkHealth({ providerId }: Question): Promise<object> {
  if (!providerId) throw new Error("'provider_id' is required for health action")
  const known = healthCache.get(providerId)
  if (known && Date.now() - known.timestamp < HEALTH_CACHE_TTL) return known.result
  const result = { providerId, ...(await probe(providerId)) }
  healthCache.set(providerId, { result, timestamp: Date.now() })
  return result
}

async function probe(providerId: string): Promise<object> {
  const { endpointConfigs = {}, defaultChatEndpoint } = providerService.getByProviderId(providerId)
  const chosen = defaultChatEndpoint && endpointConfigs[defaultChatEndpoint]?.baseUrl
  const address = chosen || Object.values(endpointConfigs)[0]?.baseUrl || ''
  if (providerService.getApiKeys(providerId).length === 0) {
    return { status: 'error', error: 'No API key configured' }
  }
  const host = redactUrlToOrigin(address)
  const start = performance.now()
  const latency = () => ({ latencyMs: Math.round(performance.now() - start), host })
  try {
    const { ok, status } = await fetch(address.startsWith('http') ? address : `https://${address}`, {
      method: 'HEAD',
      credentials: 'omit',
      signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
    })
    const isReachable = ok || status === 401 || status === 403
    return { status: isReachable ? 'reachable' : 'error', httpStatus: status, ...latency() }
  } catch (error) {
    const isLate = error instanceof Error && error.name === 'TimeoutError'
    return { status: 'unreachable', error: isLate ? 'timeout' : 'connection failure', ...latency() }
  }
}

// ---- the log --------------------------------------------------------------------------------------------

const DEFAULT_LINES = 50
const limitLines = (lines: number, most: number) =>
  Math.min(Math.max(Math.trunc(lines || DEFAULT_LINES), 1), most)

async function listLogFiles(): Promise<string[]> {
  const folder = application.getPath('app.logs')
  const names = (await fs.readdir(folder)).filter((name) => name.endsWith('.log'))
  const files = await Promise.all(
    names.map(async (name) => {
      const file = path.join(folder, name)
      return { file, changedAt: (await fs.stat(file)).mtimeMs }
    }),
  )
  if (files.length === 0) throw new Error('No log files found')
  return files.toSorted((a, b) => b.changedAt - a.changedAt).map(({ file }) => file)
}

async function readLog({ lines }: Question): Promise<string> {
  const count = limitLines(lines, 500)
  const [newest] = await listLogFiles()
  const text = await fs.readFile(newest!, 'utf8')
  return `=== ${path.basename(newest!)} (last ${count} lines) ===\n${text.split('\n').slice(-count).join('\n')}`
}

async function readErrors({ lines }: Question): Promise<string> {
  const limit = limitLines(lines, 200)
  const found: string[] = []
  for (const file of (await listLogFiles()).slice(0, 3)) {
    const text = await fs.readFile(file, 'utf8')
    const errors = text.split('\n').filter((line) => /\b(?:ERROR|WARN|error|warn)\b/.test(line))
    found.unshift(...errors.slice(-(limit - found.length)).map((line) => `[${path.basename(file)}] ${line}`))
    if (found.length >= limit) break
  }
  if (found.length === 0) return 'No ERROR/WARN entries found in recent logs'
  return `=== ${found.length} error/warn entries ===\n${found.join('\n')}`
}

// ---- the program itself -----------------------------------------------------------------------------------

const MAX_SOURCE_BYTES = 200 * 1024
const MAX_SOURCE_LINES = 1000

async function readSource({ filePath, lines }: Question): Promise<string> {
  if (!filePath) throw new Error("'file_path' is required for read_source action")
  const [root, target, ...closed] = await Promise.all(
    [
      PROGRAM_ROOT,
      path.resolve(PROGRAM_ROOT, filePath),
      application.getPath('app.userdata'),
      application.getPath('zentri.home'),
    ].map(nearestExistingRealPath),
  )
  // A portable installation keeps the person's data beside the program.
  if (!isPathInside(target!, root!) || closed.some((folder) => isPathInside(target!, folder))) {
    throw new Error('Access denied: path must be within the app directory')
  }
  if (isBlockedSourceFile(path.basename(target!))) {
    throw new Error('Access denied: cannot read sensitive files')
  }
  const stats = await fs.stat(target!).catch((cause: unknown) => {
    throw new Error(`File not found: ${filePath}`, { cause })
  })
  if (stats.isDirectory()) {
    const entries = await fs.readdir(target!, { withFileTypes: true })
    const list = entries.map((entry) => `${entry.isDirectory() ? 'd' : 'f'} ${entry.name}`)
    return [`=== ${filePath} ===`, ...list].join('\n')
  }
  if (stats.size > MAX_SOURCE_BYTES && lines <= 0) {
    const size = Math.round(stats.size / 1024)
    throw new Error(`File too large (${size}KB). Use lines parameter to read a portion.`)
  }
  const text = await fs.readFile(target!, 'utf8')
  if (lines <= 0) return `=== ${filePath} ===\n${text}`
  const all = text.split('\n')
  const shown = all.slice(0, Math.min(lines, MAX_SOURCE_LINES))
  return `=== ${filePath} (first ${shown.length} of ${all.length} lines) ===\n${shown.join('\n')}`
}

export function isBlockedSourceFile(name: string): boolean {
  const lower = name.toLowerCase()
  return (
    (lower.startsWith('.env') && lower !== '.env.example') ||
    /\.(?:pem|key|p12|pfx)$/.test(lower) ||
    /^(?:credentials\.json|id_(?:rsa|dsa|ecdsa|ed25519))$/.test(lower)
  )
}
