import { APICallError } from '@ai-sdk/provider'
import type { CredentialReceipt, Provider } from '@shared/data/provider'

import { type AiPlugin, definePlugin } from './plugins'

interface Sender {
  provider: Provider
  credentialReceipt: CredentialReceipt
}

/**
 * Requests take turns between the keys of a provider, so one that is refused spoils every second or third question.
 * Only its name tells which.
 */
export function nameRefusedKey(error: unknown, { provider, credentialReceipt }: Sender): void {
  const isRefusal = APICallError.isInstance(error) && [401, 403].includes(error.statusCode ?? 0)
  const isOneOfSeveral = provider.apiKeys.filter(({ isEnabled }) => isEnabled).length > 1
  if (!isRefusal || !isOneOfSeveral || !('masked' in credentialReceipt)) return
  const { label, masked } = credentialReceipt
  error.message = `${label ?? masked}: ${error.message}`
}

export function refusedKeyPlugin(sender: Sender): AiPlugin {
  const call = async <Result>(ask: () => PromiseLike<Result>): Promise<Result> => {
    try {
      return await ask()
    } catch (error) {
      nameRefusedKey(error, sender)
      throw error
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
