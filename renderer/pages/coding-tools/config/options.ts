import { CodeCli } from '@shared/data/preference'
import { isRecord } from '@shared/utils/isRecord'

import { asSettings, readPath, type Settings, type SettingsPath, takePaths, writePath } from './settings'

/**
 * What the person chooses for a tool besides its model. The choices are kept with Vorelith's own settings, in a form
 * that is mostly the tool's, and written into the tool's files with each provider.
 */
export type ConfigBlob = Settings

export interface Mode {
  value: string
  labelKey: string
}

const modes = (values: Record<string, string>): Mode[] =>
  Object.entries(values).map(([value, key]) => ({ value, labelKey: `code.adv.permission_modes.${key}` }))

const efforts = (...values: string[]): Mode[] =>
  values.map((value) => ({ value, labelKey: `code.adv.reasoning_efforts.${value}` }))

export const CLAUDE_PERMISSION_MODES = modes({
  default: 'default',
  acceptEdits: 'accept_edits',
  auto: 'auto',
  plan: 'plan',
  bypassPermissions: 'full_access',
})
export const CLAUDE_REASONING_EFFORTS = efforts('low', 'medium', 'high', 'xhigh')
export const CODEX_PERMISSION_MODES = modes({
  'read-only': 'read_only',
  auto: 'auto',
  'full-access': 'full_access',
})
export const CODEX_REASONING_EFFORTS = efforts('minimal', 'low', 'medium', 'high', 'xhigh')
export const OPEN_CODE_PERMISSION_MODES = modes({ ask: 'ask', allow: 'allow', deny: 'deny' })
export const GEMINI_APPROVAL_MODES = modes({
  default: 'default',
  auto_edit: 'accept_edits',
  plan: 'plan',
})
export const QWEN_APPROVAL_MODES = modes({
  default: 'default',
  plan: 'plan',
  'auto-edit': 'accept_edits',
  yolo: 'full_access',
})
export const KIMI_PERMISSION_MODES = modes({ manual: 'ask', auto: 'auto', yolo: 'full_access' })

/** The models of Claude Code for its heavy, its usual and its small work. */
export const CLAUDE_MODEL_ROLES = [
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_DEFAULT_HAIKU_MODEL',
] as const
/** Ends the name of a model that is to be used with a context of a million tokens. */
const ONE_MILLION_CONTEXT_MARKER = '[1m]'

// ---- what may stand in a blob ---------------------------------------------------------------------------------

interface BlobSpec {
  paths: readonly SettingsPath[]
  /** By path, joined with dots. Other values are dropped. */
  modes?: Readonly<Record<string, readonly Mode[]>>
  /** The only value that counts at these places. */
  only?: Readonly<Record<string, unknown>>
}

/** For tools whose blob has the form of their file, the paths are also those in the file. */
export const BLOB_SPECS: Partial<Record<CodeCli, BlobSpec>> = {
  [CodeCli.CLAUDE_CODE]: {
    paths: [
      ['permissions', 'defaultMode'],
      ['effortLevel'],
      ...CLAUDE_MODEL_ROLES.map((role) => ['env', role]),
    ],
    modes: { 'permissions.defaultMode': CLAUDE_PERMISSION_MODES, effortLevel: CLAUDE_REASONING_EFFORTS },
  },
  [CodeCli.OPENAI_CODEX]: {
    paths: [
      ['permissionMode'],
      ['reasoningEffort'],
      ['goalMode'],
      ['remoteCompaction'],
      ['disableResponseStorage'],
    ],
    modes: { permissionMode: CODEX_PERMISSION_MODES, reasoningEffort: CODEX_REASONING_EFFORTS },
  },
  [CodeCli.OPEN_CODE]: {
    paths: [['permissionMode'], ['autoCompact'], ['env', 'OPENCODE_REASONING']],
    modes: { permissionMode: OPEN_CODE_PERMISSION_MODES },
    only: { 'env.OPENCODE_REASONING': 'true' },
  },
  [CodeCli.GEMINI_CLI]: {
    paths: [
      ['general', 'defaultApprovalMode'],
      ['general', 'vimMode'],
      ['general', 'checkpointing', 'enabled'],
      ['ui', 'hideBanner'],
      ['privacy', 'usageStatisticsEnabled'],
    ],
    modes: { 'general.defaultApprovalMode': GEMINI_APPROVAL_MODES },
  },
  [CodeCli.QWEN_CODE]: {
    paths: [
      ['tools', 'approvalMode'],
      ['permissions', 'autoMode', 'classifyAllShell'],
    ],
    modes: { 'tools.approvalMode': QWEN_APPROVAL_MODES },
    only: { 'permissions.autoMode.classifyAllShell': true },
  },
  [CodeCli.KIMI_CODE]: {
    paths: [
      ['default_permission_mode'],
      ['default_plan_mode'],
      ['telemetry'],
      ['thinking', 'enabled'],
      ['experimental', 'micro_compaction'],
      ['background', 'keep_alive_on_exit'],
    ],
    modes: { default_permission_mode: KIMI_PERMISSION_MODES },
  },
}

/** Cuts it down to what we may write. */
export function sanitizeConfigBlob(cliTool: CodeCli, blob: unknown): ConfigBlob {
  const { paths = [], modes: known = {}, only = {} } = BLOB_SPECS[cliTool] ?? {}
  const isFine = (path: SettingsPath) => {
    const name = path.join('.')
    const value = readPath(asSettings(blob), path)
    if (known[name]) return known[name].some((mode) => mode.value === value)
    return name in only ? only[name] === value : true
  }
  return takePaths({}, asSettings(blob), paths.filter(isFine))
}

// ---- a model for each kind of work --------------------------------------------------------------------------------

export const hasClaudeDetailedModels = (blob: ConfigBlob): boolean =>
  CLAUDE_MODEL_ROLES.some((role) => readRole(blob, role) !== '')

export const stripClaudeDetailedModels = (blob: ConfigBlob): ConfigBlob =>
  CLAUDE_MODEL_ROLES.reduce((result, role) => writePath(result, ['env', role], undefined), blob)

/** The name without its marker. */
export function readRole(blob: ConfigBlob, role: (typeof CLAUDE_MODEL_ROLES)[number]): string {
  const value = readPath(blob, ['env', role])
  return typeof value === 'string' ? value.replace(ONE_MILLION_CONTEXT_MARKER, '').trim() : ''
}

/** The tool's options, when it has any. */
export const hasOptions = (cliTool: CodeCli): boolean => isRecord(BLOB_SPECS[cliTool])
