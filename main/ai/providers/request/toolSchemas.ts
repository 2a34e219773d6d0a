import type { LanguageModelV4CallOptions } from '@ai-sdk/provider'
import { isRecord } from '@shared/utils/isRecord'
import { mapChanged } from '@shared/utils/mapChanged'

type Schema = Record<string, unknown>

/** Keywords that some services refuse in the schema of a tool … */
const ALWAYS_UNSUPPORTED: ReadonlySet<string> = new Set(['$schema', '$id', '$comment'])
/** … and those that they refuse when the tool is strict. */
const STRICT_UNSUPPORTED: ReadonlySet<string> = new Set([
  ...ALWAYS_UNSUPPORTED,
  'examples',
  'default',
  'minLength',
  'maxLength',
  'pattern',
  'format',
  'minimum',
  'maximum',
  'multipleOf',
  'minItems',
  'maxItems',
  'uniqueItems',
])

/** Parameters that need no change come back as they are. */
export function normalizeToolSchemas<Params extends Pick<LanguageModelV4CallOptions, 'tools'>>(
  params: Params,
): Params {
  const tools = params.tools?.map((tool) => {
    if (tool.type !== 'function') return tool
    const keywords = tool.strict === true ? STRICT_UNSUPPORTED : ALWAYS_UNSUPPORTED
    const inputSchema = stripKeywords(tool.inputSchema as Schema, keywords)
    return inputSchema === tool.inputSchema ? tool : { ...tool, inputSchema }
  })
  const isChanged = tools?.some((tool, index) => tool !== params.tools?.[index])
  return isChanged ? { ...params, tools } : params
}

// Where a schema holds others. What stands below any other key is data, and may use the same words.
const SCHEMA_MAPS = new Set(['properties', 'patternProperties', '$defs', 'definitions', 'dependentSchemas'])
const SCHEMA_LISTS = new Set(['allOf', 'anyOf', 'oneOf', 'prefixItems'])
const SCHEMA_VALUES = new Set([
  'items',
  'additionalProperties',
  'not',
  'if',
  'then',
  'else',
  'contains',
  'propertyNames',
])

/** The schema without these keywords at any depth; the same object when it has none. */
function stripKeywords<T>(schema: T, keywords: ReadonlySet<string>): T {
  if (!isRecord(schema)) return schema
  const clean = (value: unknown): unknown => stripKeywords(value, keywords)
  return mapEntries(schema, (key, value) => {
    if (keywords.has(key)) return DROPPED
    if (SCHEMA_MAPS.has(key) && isRecord(value)) return mapEntries(value, (_name, entry) => clean(entry))
    if ((SCHEMA_LISTS.has(key) || SCHEMA_VALUES.has(key)) && Array.isArray(value))
      return mapChanged(value as unknown[], clean)
    return SCHEMA_VALUES.has(key) ? clean(value) : value
  })
}

const DROPPED = Symbol('dropped')

function mapEntries<T extends Schema>(record: T, change: (key: string, value: unknown) => unknown): T {
  const entries = Object.entries(record)
  const changed = entries.map(([key, value]) => [key, change(key, value)] as const)
  if (changed.every(([, value], index) => value === entries[index]![1])) return record
  return Object.fromEntries(changed.filter(([, value]) => value !== DROPPED)) as T
}
