import { CodeCli } from '../preference'

/** Settings files, owned by the user, of the coding tools that can be configured to use a model. */
export const CLI_CONFIG_FILE_SPECS = {
  'claude-settings': { label: 'Claude settings.json', path: '.claude/settings.json', language: 'json' },
  'codex-config': { label: 'Codex config.toml', path: '.codex/config.toml', language: 'toml' },
  'codex-auth': { label: 'Codex auth.json', path: '.codex/auth.json', language: 'json' },
  'opencode-config': {
    label: 'OpenCode opencode.json',
    path: '.config/opencode/opencode.json',
    language: 'json',
  },
  'gemini-env': { label: 'Gemini .env', path: '.gemini/.env', language: 'dotenv' },
  'gemini-settings': { label: 'Gemini settings.json', path: '.gemini/settings.json', language: 'json' },
  'qwen-settings': { label: 'Qwen settings.json', path: '.qwen/settings.json', language: 'json' },
  'kimi-config': { label: 'Kimi config.toml', path: '.kimi-code/config.toml', language: 'toml' },
} as const satisfies Record<string, CliConfigFileSpec>

interface CliConfigFileSpec {
  /** Name of the file in messages. */
  label: string
  /** Path below the user's home folder. */
  path: string
  language: 'json' | 'toml' | 'dotenv'
}

export type CliConfigTarget = keyof typeof CLI_CONFIG_FILE_SPECS

const TARGETS: Partial<Record<CodeCli, readonly CliConfigTarget[]>> = {
  [CodeCli.CLAUDE_CODE]: ['claude-settings'],
  [CodeCli.OPENAI_CODEX]: ['codex-config', 'codex-auth'],
  [CodeCli.OPEN_CODE]: ['opencode-config'],
  [CodeCli.GEMINI_CLI]: ['gemini-env', 'gemini-settings'],
  [CodeCli.QWEN_CODE]: ['qwen-settings'],
  [CodeCli.KIMI_CODE]: ['kimi-config'],
}

/** Settings files of a tool; empty for tools that can't be configured to use a model. */
export const getCliConfigTargets = (cliTool: CodeCli): readonly CliConfigTarget[] => TARGETS[cliTool] ?? []
