import type { CreateMcpServer } from '@shared/data/mcp'
import { type BuiltinMcpServerName, BuiltinMcpServerNames } from '@shared/data/mcp/builtinServers'

type Preset = CreateMcpServer & { name: BuiltinMcpServerName }

const own = { provider: 'ZentriAI', installSource: 'builtin', isTrusted: true } as const
const inMemory = { type: 'inMemory', isActive: false, ...own } as const

/** Servers that need no installation. Where one has to be told something first, the place for it is marked. */
export const builtinMcpServers: readonly Preset[] = [
  {
    ...own,
    name: BuiltinMcpServerNames.mcpAutoInstall,
    type: 'stdio',
    command: 'npx',
    args: ['-y', '@mcpmarket/mcp-auto-install', 'connect', '--json'],
    isActive: false,
  },
  {
    ...inMemory,
    name: BuiltinMcpServerNames.memory,
    // Without a path it has a file of its own.
    env: { MEMORY_FILE_PATH: '' },
    isActive: true,
    reference: 'https://github.com/modelcontextprotocol/servers/tree/main/src/memory',
  },
  { ...inMemory, name: BuiltinMcpServerNames.sequentialThinking, isActive: true },
  {
    ...inMemory,
    name: BuiltinMcpServerNames.braveSearch,
    env: { BRAVE_API_KEY: 'YOUR_API_KEY' },
    shouldConfig: true,
  },
  { ...inMemory, name: BuiltinMcpServerNames.fetch, isActive: true },
  {
    ...inMemory,
    name: BuiltinMcpServerNames.filesystem,
    disabledAutoApproveTools: ['write', 'edit', 'delete'],
    shouldConfig: true,
  },
  {
    ...inMemory,
    name: BuiltinMcpServerNames.difyKnowledge,
    env: { DIFY_KEY: 'YOUR_DIFY_KEY' },
    shouldConfig: true,
  },
  { ...inMemory, name: BuiltinMcpServerNames.python },
  {
    ...inMemory,
    name: BuiltinMcpServerNames.didiMcp,
    env: { DIDI_API_KEY: 'YOUR_DIDI_API_KEY' },
    // Both cost money, a cancelled ride at times.
    disabledAutoApproveTools: ['taxi_create_order', 'taxi_cancel_order'],
    shouldConfig: true,
    reference: 'https://mcp.didichuxing.com',
  },
  { ...inMemory, name: BuiltinMcpServerNames.browser },
]
