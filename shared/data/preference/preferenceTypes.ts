import { z } from 'zod'

import type { UniqueModelId } from '../model/uniqueModelId'
import type { AppLanguage } from './languages'

/** Types of preference values. The strings are stored, so they never change. */

export type { AppLanguage, UniqueModelId }

// ---- application --------------------------------------------------------------------------------------

export const ThemeMode = { light: 'light', dark: 'dark', system: 'system' } as const
export type ThemeMode = (typeof ThemeMode)[keyof typeof ThemeMode]

export const UpgradeChannel = { LATEST: 'latest', RC: 'rc', BETA: 'beta' } as const
export type UpgradeChannel = (typeof UpgradeChannel)[keyof typeof UpgradeChannel]

/** An empty binding means no shortcut. */
export type ShortcutPreference = { binding: string[]; enabled: boolean }

export type SendShortcut = 'Enter' | 'Ctrl+Enter' | 'Command+Enter' | 'Alt+Enter' | 'Shift+Enter'

export type SidebarAppId =
  | 'assistants'
  | 'agents'
  | 'paintings'
  | 'translate'
  | 'mini_app'
  | 'knowledge'
  | 'files'
  | 'code_tools'
  | 'notes'

/** Stored entries of other types are preserved. */
export type SidebarFavorite = { type: 'app' | 'mini_app'; id: string }

export type NotesSortType =
  | 'sort_a2z'
  | 'sort_z2a'
  | 'sort_updated_desc'
  | 'sort_updated_asc'
  | 'sort_created_desc'
  | 'sort_created_asc'

// ---- selection assistant ------------------------------------------------------------------------------

export const SelectionTriggerMode = {
  Selected: 'selected',
  Ctrlkey: 'ctrlkey',
  Shortcut: 'shortcut',
} as const
export type SelectionTriggerMode = (typeof SelectionTriggerMode)[keyof typeof SelectionTriggerMode]

export const SelectionFilterMode = {
  Default: 'default',
  Whitelist: 'whitelist',
  Blacklist: 'blacklist',
} as const
export type SelectionFilterMode = (typeof SelectionFilterMode)[keyof typeof SelectionFilterMode]

export type SelectionActionItem = {
  id: string
  /** A translation key when the action is built in. */
  name: string
  enabled: boolean
  isBuiltIn: boolean
  icon: string
  prompt?: string
  assistantId?: string
  searchEngine?: string
}

// ---- coding tools -------------------------------------------------------------------------------------

export const CodeCli = {
  CLAUDE_CODE: 'claude-code',
  OPENAI_CODEX: 'openai-codex',
  OPEN_CODE: 'opencode',
  OPENCLAW: 'openclaw',
  GEMINI_CLI: 'gemini-cli',
  QWEN_CODE: 'qwen-code',
  KIMI_CODE: 'kimi-code',
  QODER_CLI: 'qoder-cli',
  GITHUB_COPILOT_CLI: 'github-copilot-cli',
} as const
export type CodeCli = (typeof CodeCli)[keyof typeof CodeCli]

export const LOGIN_CAPABLE_CLI_TOOLS: readonly CodeCli[] = [
  CodeCli.CLAUDE_CODE,
  CodeCli.OPENAI_CODEX,
  CodeCli.GEMINI_CLI,
  CodeCli.QWEN_CODE,
  CodeCli.KIMI_CODE,
]
export const GATEWAY_CAPABLE_CLI_TOOLS: readonly CodeCli[] = [
  CodeCli.CLAUDE_CODE,
  CodeCli.OPENAI_CODEX,
  CodeCli.GEMINI_CLI,
  CodeCli.OPEN_CODE,
  CodeCli.QWEN_CODE,
  CodeCli.KIMI_CODE,
]

/** Entries in a tool's list of providers that are not providers: its own login and Vorelith's API gateway. */
export const CLI_OWN_LOGIN_PROVIDER_ID = 'zentri:cli-own-login'
export const CLI_API_GATEWAY_PROVIDER_ID = 'zentri:api-gateway'
export const CLI_API_GATEWAY_PROVIDER_NAME = 'Vorelith API gateway'
export const isApiGatewayProviderId = (id: string | undefined): boolean => id === CLI_API_GATEWAY_PROVIDER_ID

export const TerminalApp = {
  SYSTEM_DEFAULT: 'Terminal',
  ITERM2: 'iTerm2',
  KITTY: 'kitty',
  ALACRITTY: 'Alacritty',
  WEZTERM: 'WezTerm',
  GHOSTTY: 'Ghostty',
  TABBY: 'Tabby',
  WINDOWS_TERMINAL: 'WindowsTerminal',
  POWERSHELL: 'PowerShell',
  CMD: 'CMD',
  WSL: 'WSL',
} as const
export type TerminalApp = (typeof TerminalApp)[keyof typeof TerminalApp]

export type CodeToolState = {
  providers: Record<
    string,
    { modelId: UniqueModelId | null; config: Record<string, unknown>; sortIndex?: number }
  >
  currentProviderId: string | null
  folder?: string
  terminal?: TerminalApp
}

export type BinaryToolDefinition = { name: string; tool: string; requestedVersion?: string }

/** Empty strings mean the tools' default sources. */
export type BinaryInstallSettings = {
  githubMirror: string
  npmRegistry: string
  pipIndexUrl: string
  githubToken: string
  verifySignatures: boolean
}

// ---- web search ---------------------------------------------------------------------------------------

export const WEB_SEARCH_PROVIDER_TYPES = ['api', 'mcp'] as const

export const WEB_SEARCH_PROVIDER_IDS = [
  'zhipu',
  'tavily',
  'searxng',
  'exa',
  'exa-mcp',
  'bocha',
  'querit',
  'fetch',
  'jina',
  'firecrawl',
] as const
export type WebSearchProviderId = (typeof WEB_SEARCH_PROVIDER_IDS)[number]

export const WEB_SEARCH_CAPABILITIES = ['searchKeywords', 'fetchUrls'] as const
export type WebSearchCapability = (typeof WEB_SEARCH_CAPABILITIES)[number]

/** The user's changes to a provider's preset. */
export type WebSearchProviderOverride = {
  apiKeys?: string[]
  capabilities?: Partial<Record<WebSearchCapability, { apiHost: string }>>
  engines?: string[]
  basicAuthUsername?: string
  basicAuthPassword?: string
}

// ---- file processing ----------------------------------------------------------------------------------

export const FILE_PROCESSOR_TYPES = ['api', 'builtin'] as const

export const FILE_PROCESSOR_FEATURES = ['image_to_text', 'document_to_markdown'] as const
export type FileProcessorFeature = (typeof FILE_PROCESSOR_FEATURES)[number]

export const FILE_PROCESSOR_IDS = [
  'tesseract',
  'system',
  'paddleocr',
  'local-paddleocr',
  'ovocr',
  'mineru',
  'doc2x',
  'mistral',
  'open-mineru',
] as const
export type FileProcessorId = (typeof FILE_PROCESSOR_IDS)[number]

/** The user's changes to a processor's preset. */
export type FileProcessorOverride = {
  apiKeys?: string[]
  capabilities?: Partial<Record<FileProcessorFeature, { apiHost?: string; modelId?: string }>>
  options?: { langs?: string[] }
}

// ---- language codes of translations -------------------------------------------------------------------

/** Language code, such as "en" or "zh-cn". */
export const PersistedLangCodeSchema = z.string().regex(/^[a-z]{2,3}(-[a-z]{2,4})?$/)
export type LangCode = z.infer<typeof PersistedLangCodeSchema>

/** Result of language detection; "unknown" is never stored. */
export const TranslateLangCodeSchema = z.union([PersistedLangCodeSchema, z.literal('unknown')])
export type TranslateLangCode = z.infer<typeof TranslateLangCodeSchema>

export const parsePersistedLangCode = (code: unknown): LangCode => PersistedLangCodeSchema.parse(code)
export const parseTranslateLangCode = (code: unknown): TranslateLangCode =>
  TranslateLangCodeSchema.parse(code)
export const isTranslateLangCode = (code: unknown): code is TranslateLangCode =>
  TranslateLangCodeSchema.safeParse(code).success
