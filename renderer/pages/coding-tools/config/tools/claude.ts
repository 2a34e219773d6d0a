import { CodeCli } from '@shared/data/preference'

import { asSettings } from '../settings'
import { asText, change, type CliConfigAdapter, sameForm } from './adapter'

const claudeOptions = sameForm(CodeCli.CLAUDE_CODE, 'claude-settings')

export const claude: CliConfigAdapter = {
  ...claudeOptions,
  managed: () => ({
    'claude-settings': [
      ...claudeOptions.paths,
      ['env', 'ANTHROPIC_BASE_URL'],
      ['env', 'ANTHROPIC_AUTH_TOKEN'],
      ['env', 'ANTHROPIC_MODEL'],
      ['env', 'CLAUDE_CODE_MAX_CONTEXT_TOKENS'],
      // Would be sent along with the token.
      ['env', 'ANTHROPIC_API_KEY'],
    ],
  }),
  connect: (files, { endpoint, apiKey, model, contextWindow, writePrimaryModel }) =>
    change(
      files,
      'claude-settings',
      [['env', 'ANTHROPIC_BASE_URL'], endpoint.baseUrl || undefined],
      [['env', 'ANTHROPIC_AUTH_TOKEN'], apiKey || undefined],
      [['env', 'ANTHROPIC_MODEL'], writePrimaryModel ? model : undefined],
      [['env', 'CLAUDE_CODE_MAX_CONTEXT_TOKENS'], contextWindow?.toString()],
    ),
  readConnection: ({ 'claude-settings': settings }) => {
    const env = asSettings(settings?.env)
    return {
      baseUrl: asText(env.ANTHROPIC_BASE_URL),
      apiKey: asText(env.ANTHROPIC_AUTH_TOKEN),
      model: asText(env.ANTHROPIC_MODEL),
    }
  },
}
