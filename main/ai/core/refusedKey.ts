import { APICallError } from '@ai-sdk/provider'
import type { CredentialReceipt, Provider } from '@shared/data/provider'
import { KnownError } from '@shared/errors/failureKinds'

import { tellReason } from '../providers/fetch/refusals'
import { type AiPlugin, definePlugin } from './plugins'

interface Sender {
  provider: Provider
  credentialReceipt: CredentialReceipt
  apiKey: string | undefined
}

/**
 * What a person can do about a refusal. Requests take turns between the keys of a provider, so one that is refused spoils
 * every second or third question: only its name tells which. And where there is no key, as after the restore of a backup,
 * nobody can look for the mistake in it.
 */
export function explainRefusal(thrown: unknown, { provider, credentialReceipt, apiKey }: Sender): unknown {
  const error = tellReason(thrown)
  if (!APICallError.isInstance(error) || ![401, 403].includes(error.statusCode ?? 0)) return error
  const isWithoutKey = !apiKey && credentialReceipt.attribution === 'unknown'
  if (isWithoutKey && error.statusCode === 401)
    return new KnownError('provider_key_missing', `Without an API key: ${error.message}`, { cause: error })
  const keys = provider.apiKeys.filter(({ isEnabled }) => isEnabled)
  if (keys.length > 1 && 'masked' in credentialReceipt) {
    const { label, masked } = credentialReceipt
    error.message = `${label ?? masked}: ${error.message}`
  }
  return error
}

export function refusedKeyPlugin(sender: Sender): AiPlugin {
  const call = async <Result>(ask: () => PromiseLike<Result>): Promise<Result> => {
    try {
      return await ask()
    } catch (error) {
      throw explainRefusal(error, sender)
    }
  }
  return definePlugin({
    name: 'refused-key',
    configureContext: ({ middlewares }) =>
      void middlewares.push({
        specificationVersion: 'v4',
        wrapGenerate: ({ doGenerate }) => call(doGenerate),
        wrapStream: ({ doStream }) => call(doStream),
      }),
  })
}
