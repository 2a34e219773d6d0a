import {
  isRuntimeDependency,
  normalizeToolIdentity,
  PRESETS_BINARY_TOOLS,
  validateBinaryToolDefinition,
} from '@shared/data/binary'
import { CODE_CLI_TOOL_PRESETS } from '@shared/data/codingTool'
import type { BinaryToolDefinition } from '@shared/data/preference'
import { isRecord } from '@shared/utils/isRecord'

/** What can be installed without being defined first. */
export const FIXED_CATALOG: ReadonlyMap<string, BinaryToolDefinition> = new Map(
  [
    ...PRESETS_BINARY_TOOLS,
    ...CODE_CLI_TOOL_PRESETS.map(({ executable, miseTool }) => ({ name: executable, tool: miseTool })),
  ].map((definition) => [definition.name, definition]),
)

/** What the tools of a kind run on. */
export const RUNTIME_DEPS: Readonly<Record<string, string>> = { npm: 'node@24', pipx: 'python@3.12' }

export const backendOf = (tool: string): string => tool.split(':')[0]!

/** The runtime without its version. */
const runtimeOf = (specification: string): string => normalizeToolIdentity(specification)

const isSame = (one: BinaryToolDefinition, other: BinaryToolDefinition): boolean =>
  one.name === other.name && one.tool === other.tool && one.requestedVersion === other.requestedVersion

const provides = (tool: string) => (definition: BinaryToolDefinition) =>
  normalizeToolIdentity(definition.tool) === normalizeToolIdentity(tool)

/** Throws why a person can't add this tool. */
export function validateCustomDefinition(
  definition: BinaryToolDefinition,
  existing: readonly BinaryToolDefinition[],
): void {
  validateDefinitionSpec(definition)
  const { name, tool } = definition
  if (FIXED_CATALOG.has(name))
    throw new Error(`Tool ${name} is a built-in tool and cannot be added as a custom tool`)
  const former = existing.find((other) => other.name === name)
  if (former && !isSame(former, definition))
    throw new Error(`Tool ${name} is already defined with a different specification`)
  const others = [...FIXED_CATALOG.values(), ...existing.filter((other) => other.name !== name)]
  const provider = others.find(provides(tool))
  if (provider) throw new Error(`Tool specification ${tool} is already provided by ${provider.name}`)
}

function validateDefinitionSpec(definition: BinaryToolDefinition): void {
  validateBinaryToolDefinition(definition)
  const { name, tool } = definition
  const fixed = FIXED_CATALOG.get(name)
  if (fixed && fixed.tool !== tool) throw new Error(`Tool ${name} must use its canonical specification`)
  const isRuntime = isRuntimeDependency(tool)
  if (isRuntime ? name !== runtimeOf(tool) : isRuntimeDependency(name))
    throw new Error(`Runtime ${name} must use its canonical runtime specification`)
}

/**
 * The definitions of a stored list that still hold. Older ones call the version "version", and a tool may have come
 * into our own catalogue since.
 */
export function normalizeDefinitions(stored: readonly unknown[]): {
  definitions: BinaryToolDefinition[]
  skipped: string[]
} {
  const definitions: BinaryToolDefinition[] = []
  const skipped: string[] = []
  for (const entry of stored) {
    const definition = reconstructDefinition(entry)
    try {
      if (!definition) throw new Error('No definition')
      validateCustomDefinition(definition, definitions)
      if (definitions.some((other) => other.name === definition.name)) throw new Error('Defined twice')
      definitions.push(definition)
    } catch {
      skipped.push(definition?.name ?? `a ${typeof entry} without a name`)
    }
  }
  return { definitions, skipped }
}

function reconstructDefinition(entry: unknown): BinaryToolDefinition | undefined {
  if (!isRecord(entry)) return undefined
  const { name, tool, requestedVersion, version } = entry
  if (typeof name !== 'string' || typeof tool !== 'string') return undefined
  const wanted = [requestedVersion, version].find((value) => typeof value === 'string')
  return { name, tool, ...(wanted !== undefined && { requestedVersion: wanted }) }
}
