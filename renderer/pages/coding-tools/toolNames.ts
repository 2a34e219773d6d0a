import type { CodeCli } from '@shared/data/preference'

/** As their makers write them. */
export const CLI_TOOL_NAMES: Readonly<Record<CodeCli, string>> = {
  'claude-code': 'Claude Code',
  'openai-codex': 'Codex',
  opencode: 'OpenCode',
  openclaw: 'OpenClaw',
  'gemini-cli': 'Gemini CLI',
  'qwen-code': 'Qwen Code',
  'kimi-code': 'Kimi Code',
  'qoder-cli': 'Qoder CLI',
  'github-copilot-cli': 'GitHub Copilot CLI',
}
