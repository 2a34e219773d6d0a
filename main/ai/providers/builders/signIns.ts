import { ENDPOINT_TYPE } from '@shared/data/model'
import { withoutTrailingSlashes } from '@shared/data/provider'

import { COPILOT_DEFAULT_HEADERS, copilotService } from '../copilotService'
import { getBaseUrl } from '../endpoints'
import { buildCodexFetch } from '../fetch/codex'
import { buildCopilotFetch } from '../fetch/copilot'
import { buildGrokCliFetch } from '../fetch/grokCli'
import { getRequestHeaders } from '../requestHeaders'
import { type BuilderContext, type BuiltConfig, built } from './context'

/** Providers that people sign in to. The SDK wants a key; the request function puts the sign-in in its place. */

export async function buildCopilotConfig(context: BuilderContext): Promise<BuiltConfig> {
  const { actualProvider, baseConfig, aiSdkProviderId } = context
  const { token } = await copilotService.getToken(COPILOT_DEFAULT_HEADERS)
  return built(context, aiSdkProviderId, {
    ...baseConfig,
    fetch: buildCopilotFetch(actualProvider.settings.rateLimit),
    apiKey: token,
    headers: getRequestHeaders(actualProvider, COPILOT_DEFAULT_HEADERS),
    name: actualProvider.id,
  })
}

const CODEX_BASE_URL = 'https://chatgpt.com/backend-api/codex'
const GROK_CLI_BASE_URL = 'https://cli-chat-proxy.grok.com/v1'

// One each: providers are shared by their settings, to which the request function belongs.
const codexFetch = buildCodexFetch()
const grokCliFetch = buildGrokCliFetch()

export const buildCodexConfig = (context: BuilderContext): BuiltConfig =>
  built(context, 'openai', {
    ...context.baseConfig,
    baseURL: getSignInBaseURL(context, CODEX_BASE_URL),
    apiKey: 'abhyc-qcmiw',
    headers: getRequestHeaders(context.actualProvider),
    fetch: codexFetch,
  })

export const buildGrokCliConfig = (context: BuilderContext): BuiltConfig =>
  built(context, 'openai', {
    ...context.baseConfig,
    baseURL: getSignInBaseURL(context, GROK_CLI_BASE_URL),
    apiKey: 'ujec-vhl-lxaqz',
    headers: getRequestHeaders(context.actualProvider),
    fetch: grokCliFetch,
  })

const getSignInBaseURL = ({ actualProvider }: BuilderContext, usual: string) =>
  withoutTrailingSlashes(getBaseUrl(actualProvider, ENDPOINT_TYPE.OPENAI_RESPONSES) || usual)
