import type { CreateMcpServer } from '@shared/data/mcp'
import type { McpPackageUpload } from '@shared/ipc/mcp'

import { resolveMcpPackageIconUrl } from '../servers'

type Installed = Extract<McpPackageUpload, { success: true }>['data']

/** The record of a server that was installed from a package. What the person has to fill in becomes its variables. */
export function toPackagedServer({ manifest, extractDir }: Installed): CreateMcpServer {
  const { server, user_config = {} } = manifest
  const fields = Object.entries(user_config)
  const toText = (value: unknown = ''): string => {
    if (Array.isArray(value)) return value.map(toText).join('\n')
    return typeof value === 'string' ? value : JSON.stringify(value)
  }
  return {
    name: manifest.display_name || manifest.name,
    type: 'stdio',
    description: manifest.description,
    command: server.mcp_config.command,
    args: server.mcp_config.args,
    env: Object.fromEntries(fields.map(([name, field]) => [name, toText(field.default)])),
    dxtVersion: manifest.version,
    dxtPath: extractDir,
    provider: manifest.author?.name,
    providerUrl: manifest.homepage ?? manifest.author?.url,
    reference: manifest.documentation,
    logoUrl: resolveMcpPackageIconUrl(manifest.icon, extractDir),
    tags: manifest.keywords,
    shouldConfig: fields.some(([, { required, default: value }]) => required && value === undefined),
    installSource: 'manual',
    isActive: false,
  }
}
