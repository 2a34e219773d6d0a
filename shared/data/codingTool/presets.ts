import { CodeCli } from '../preference'

/** A third-party coding program that people use in a terminal. */
interface CodeCliToolPreset {
  readonly id: CodeCli
  /** The command; also the tool's name wherever its installation is concerned. */
  readonly executable: string
  readonly packageName: string
  /** "registry": mise's registry lists the tool under its command. */
  readonly install: 'registry' | 'npm'
  /** The tool key that mise installs. */
  readonly miseTool: string
}

export const defineCodeCliTool = (preset: Omit<CodeCliToolPreset, 'miseTool'>): CodeCliToolPreset =>
  Object.freeze({
    ...preset,
    miseTool: preset.install === 'npm' ? `npm:${preset.packageName}` : preset.executable,
  })

export const CODE_CLI_TOOL_PRESETS: readonly CodeCliToolPreset[] = Object.freeze([
  defineCodeCliTool({
    id: CodeCli.CLAUDE_CODE,
    executable: 'claude',
    packageName: '@anthropic-ai/claude-code',
    install: 'registry',
  }),
  defineCodeCliTool({
    id: CodeCli.OPENAI_CODEX,
    executable: 'codex',
    packageName: '@openai/codex',
    install: 'registry',
  }),
  defineCodeCliTool({
    id: CodeCli.OPEN_CODE,
    executable: 'opencode',
    packageName: 'opencode-ai',
    install: 'registry',
  }),
  defineCodeCliTool({
    id: CodeCli.OPENCLAW,
    executable: 'openclaw',
    packageName: 'openclaw',
    install: 'npm',
  }),
  defineCodeCliTool({
    id: CodeCli.GEMINI_CLI,
    executable: 'gemini',
    packageName: '@google/gemini-cli',
    install: 'npm',
  }),
  defineCodeCliTool({
    id: CodeCli.QWEN_CODE,
    executable: 'qwen',
    packageName: '@qwen-code/qwen-code',
    install: 'npm',
  }),
  defineCodeCliTool({
    id: CodeCli.KIMI_CODE,
    executable: 'kimi',
    packageName: '@moonshot-ai/kimi-code',
    install: 'npm',
  }),
  defineCodeCliTool({
    id: CodeCli.QODER_CLI,
    executable: 'qoderclicn',
    packageName: '@qodercn-ai/qoderclicn',
    install: 'npm',
  }),
  defineCodeCliTool({
    id: CodeCli.GITHUB_COPILOT_CLI,
    executable: 'copilot',
    packageName: '@github/copilot',
    install: 'npm',
  }),
])

export const CODE_CLI_TOOL_PRESET_MAP = Object.fromEntries(
  CODE_CLI_TOOL_PRESETS.map((preset) => [preset.id, preset]),
) as Readonly<Record<CodeCli, CodeCliToolPreset>>
