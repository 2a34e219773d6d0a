import type { McpPackageManifest } from '@shared/data/mcp'
import { isRecord } from '@shared/utils/isRecord'

import type { PackageFormat } from './checkUpload'

/** How a package says what it is. Everything that isn't needed here is kept as it is. */
export function readManifest(text: string, packageFormat: PackageFormat): McpPackageManifest {
  const manifest: unknown = JSON.parse(text)
  const fields = isRecord(manifest) ? manifest : {}
  const versionField = packageFormat === 'mcpb' ? 'manifest_version' : 'dxt_version'
  // Early packages of the newer format still name the version as the older one does.
  const hasVersion = fields['manifest_version'] || fields['dxt_version']
  const server = isRecord(fields['server']) ? fields['server'] : undefined
  const config = isRecord(server?.['mcp_config']) ? server['mcp_config'] : undefined
  const fault =
    (!hasVersion && `missing ${versionField}`) ||
    (!isText(fields['name']) && 'missing name') ||
    (!isText(fields['version']) && 'missing version') ||
    (!server && 'missing server configuration') ||
    (!config && 'missing server.mcp_config') ||
    (!isText(config?.['command']) && 'missing server.mcp_config.command') ||
    (!Array.isArray(config?.['args']) && 'server.mcp_config.args must be an array')
  if (fault) throw new Error(`Invalid manifest: ${fault}`)
  return manifest as McpPackageManifest
}

const isText = (value: unknown) => typeof value === 'string' && value !== ''
