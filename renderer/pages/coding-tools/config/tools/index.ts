import { CodeCli } from '@shared/data/preference'

import { findToolEndpoint } from '../addresses'
import type { Aim, CliConfigAdapter, CliConnection } from './adapter'
import { claude } from './claude'
import { codex } from './codex'
import { gemini } from './gemini'
import { kimi } from './kimi'
import { openCode } from './openCode'
import { qwen } from './qwen'

export type { Aim, CliConfigAdapter, CliConnection, ToolFiles } from './adapter'
export { withoutListedModels } from './qwen'

/** Tools that aren't here have no settings that we know of. */
export const CLI_CONFIG_ADAPTERS: Partial<Record<CodeCli, CliConfigAdapter>> = {
  [CodeCli.CLAUDE_CODE]: claude,
  [CodeCli.OPENAI_CODEX]: codex,
  [CodeCli.OPEN_CODE]: openCode,
  [CodeCli.GEMINI_CLI]: gemini,
  [CodeCli.QWEN_CODE]: qwen,
  [CodeCli.KIMI_CODE]: kimi,
}

export const findAim = (cliTool: CodeCli, aim: Omit<Aim, 'endpoint'>): Aim => ({
  ...aim,
  endpoint: findToolEndpoint(cliTool, aim.provider, aim.record),
})

/** For a sentence about it; never with the key. */
export const describeConnection = ({ model, baseUrl }: CliConnection): string =>
  [model, baseUrl].filter(Boolean).join(' · ')
