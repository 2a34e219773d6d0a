import { McpConfigSampleSchema } from '@shared/data/mcp'
import type { McpPackage } from '@shared/ipc/mcp'
import { parseJSON } from '@shared/utils/parseJson'
import { z } from 'zod'

import { loggerService } from '../../core/logger'
import { SERVICE_REQUEST_HEADERS } from '../../web/requestHeaders'

const logger = loggerService.withContext('PackageSearch')

const REGISTRY = 'https://registry.npmjs.org'
const TIMEOUT_MS = 20_000

const SearchSchema = z.object({ objects: z.array(z.object({ package: z.object({ name: z.string() }) })) })

const VersionSchema = z.looseObject({ bin: z.unknown().optional() })
const DocumentSchema = z.object({
  name: z.string(),
  description: z.string().optional().catch(undefined),
  readme: z.string().optional().catch(undefined),
  'dist-tags': z.object({ latest: z.string() }),
  versions: z.record(z.string(), VersionSchema),
})
type PackageDocument = z.infer<typeof DocumentSchema>

/** The packages of a scope that can be run. */
export async function searchPackages(scope: string): Promise<McpPackage[]> {
  if (!scope.startsWith('@')) throw new Error('Scope must start with "@"')
  const address = `${REGISTRY}/-/v1/search?size=50&text=${encodeURIComponent(scope)}`
  const { objects } = SearchSchema.parse(await ask(address))
  const names = objects.map((found) => found.package.name).filter((name) => name.startsWith(scope))
  const documents = await Promise.all(names.map(readDocument))
  return documents.flatMap((document) => {
    const version = document?.['dist-tags'].latest
    if (!document || !version || !document.versions[version]?.bin) return []
    const { name, description, readme } = document
    return { name, description, version, configSample: getMcpConfigSampleFromReadme(readme) }
  })
}

/** What the package says about itself; null when it says nothing or isn't there. */
export const readPackageDescription = async (name: string): Promise<string | null> =>
  (await readDocument(name))?.readme || null

async function readDocument(name: string): Promise<PackageDocument | undefined> {
  try {
    return DocumentSchema.parse(await ask(`${REGISTRY}/${encodeURIComponent(name)}`))
  } catch (error) {
    logger.debug(`Could not read the package ${name}`, error)
    return undefined
  }
}

async function ask(address: string): Promise<unknown> {
  const response = await fetch(address, {
    headers: { ...SERVICE_REQUEST_HEADERS, Accept: 'application/json' },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  if (!response.ok) throw new Error(`The package registry answered with status ${response.status}`)
  return response.json()
}

/** A braced block with up to two further levels of braces in it, as the configuration of one server has. */
const SAMPLE = /"mcpServers"\s*:\s*(\{(?:[^{}]|\{(?:[^{}]|\{[^{}]*\})*\})*\})/g

/** The way in which a documentation proposes to start the package by `npx`. */
export function getMcpConfigSampleFromReadme(readme = ''): McpPackage['configSample'] {
  for (const [, block] of readme.matchAll(SAMPLE)) {
    const servers = parseJSON(block!)
    const [server] = Object.values(servers ?? {}) as unknown[]
    // Whoever prints broken JSON has no good samples further down either.
    if (!server) return undefined
    const sample = McpConfigSampleSchema.safeParse(server)
    if (sample.success && sample.data.command === 'npx') return sample.data
  }
  return undefined
}
