import type { McpHost } from '@shared/ipc/mcp'
import type { TFunction } from 'i18next'

import { ProviderAvatar } from '@renderer/components/provider'

export interface McpHostedProvider {
  key: McpHost
  /** A key of the texts when it begins with "provider.", else the name itself. */
  nameKey: string
  /** Whose logo it has among the model providers. */
  providerId: string
  discoverUrl: string
  apiKeyUrl: string
}

/** Services that run servers for people. */
export const providers: readonly McpHostedProvider[] = [
  {
    key: 'bailian',
    nameKey: 'provider.dashscope',
    providerId: 'dashscope',
    discoverUrl: 'https://bailian.console.aliyun.com/?tab=mcp#/mcp-market',
    apiKeyUrl: 'https://bailian.console.aliyun.com/?tab=app#/api-key',
  },
  {
    key: 'modelscope',
    nameKey: 'ModelScope',
    providerId: 'modelscope',
    discoverUrl: 'https://www.modelscope.cn/mcp?hosted=1&page=1',
    apiKeyUrl: 'https://www.modelscope.cn/my/myaccesstoken',
  },
]

export const getProviderDisplayName = ({ nameKey }: McpHostedProvider, t: TFunction): string =>
  nameKey.startsWith('provider.') ? t(nameKey) : nameKey

export function McpProviderLogo({ provider }: { provider: McpHostedProvider }) {
  const { providerId: id, nameKey } = provider
  return <ProviderAvatar provider={{ id, name: nameKey }} size={16} />
}
