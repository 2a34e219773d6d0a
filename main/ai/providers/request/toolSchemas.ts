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

/**
 * Schemas as the services take them: servers of tools write whatever JSON Schema knows. What is lost of a schema the server
 * still checks. Parameters that need no change come back as they are.
 */
export function normalizeToolSchemas<Params extends Pick<LanguageModelV4CallOptions, 'tools'>>(
  params: Params,
  { isForKimi = false } = {},
): Params {
  const tools = params.tools?.map((tool) => {
    if (tool.type !== 'function') return tool
    const keywords = tool.strict === true ? STRICT_UNSUPPORTED : ALWAYS_UNSUPPORTED
    const given = tool.inputSchema as Schema
    const inputSchema = mapSchemas(joinBranches(given), (schema) => {
      const complete = addMissing(withoutKeywords(schema, keywords))
      return isForKimi ? fitForKimi(complete) : complete
    })
    return inputSchema === given ? tool : { ...tool, inputSchema }
  })
  const isChanged = tools?.some((tool, index) => tool !== params.tools?.[index])
  return isChanged ? { ...params, tools } : params
}

const withoutKeywords = (schema: Schema, keywords: ReadonlySet<string>): Schema =>
  Object.keys(schema).some((key) => keywords.has(key))
    ? Object.fromEntries(Object.entries(schema).filter(([key]) => !keywords.has(key)))
    : schema

// ---- the tool's own schema ----------------------------------------------------------------------------------------

const COMBINATORS = ['oneOf', 'anyOf', 'allOf'] as const

/** Claude and GPT want plain properties there: those of all branches, and nothing required that one branch can do without. */
function joinBranches(schema: Schema, definitions = schema, within: readonly unknown[] = []): Schema {
  const { $ref: reference, ...rest } = schema
  if (reference !== undefined) {
    // A schema may refer to itself.
    const meant = within.includes(reference) ? undefined : resolve(reference, definitions)
    return joinBranches({ ...meant, ...rest }, definitions, [...within, reference])
  }
  const combinator = COMBINATORS.find((name) => Array.isArray(schema[name]))
  if (!combinator) return schema['type'] === 'object' ? schema : { ...schema, type: 'object' }

  const { [combinator]: branches, ...own } = schema
  const joined = (branches as unknown[])
    .filter(isRecord)
    .map((branch) => joinBranches(branch, definitions, within))
  const requiredBy = joined.map((branch) => listOf(branch['required']))
  const required =
    combinator === 'allOf'
      ? requiredBy.flat()
      : (requiredBy[0] ?? []).filter((name) => requiredBy.every((names) => names.includes(name)))
  const all = {
    ...own,
    properties: joinProperties([own, ...joined]),
    required: [...new Set([...listOf(own['required']), ...required])],
  }
  return joinBranches(all, definitions, within)
}

function joinProperties(schemas: readonly Schema[]): Schema {
  const joined: Record<string, unknown[]> = {}
  for (const { properties } of schemas) {
    for (const [name, property] of Object.entries(isRecord(properties) ? properties : {})) {
      const known = (joined[name] ??= [])
      if (!known.some((other) => JSON.stringify(other) === JSON.stringify(property))) known.push(property)
    }
  }
  return Object.fromEntries(
    Object.entries(joined).map(([name, meant]) => [name, meant.length > 1 ? { anyOf: meant } : meant[0]]),
  )
}

/** "#/$defs/Place" */
function resolve(reference: unknown, definitions: Schema): Schema | undefined {
  let place: unknown = definitions
  for (const name of String(reference).split('/').slice(1)) place = isRecord(place) ? place[name] : undefined
  return isRecord(place) ? place : undefined
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

// ---- any schema in it ---------------------------------------------------------------------------------------------

/** GPT wants to know of every list what is in it, and Gemini what is required. */
function addMissing(schema: Schema): Schema {
  const { properties, required } = schema
  const known = isRecord(properties) ? properties : {}
  const isUnknown = (name: unknown) => !Object.hasOwn(known, String(name))
  const missing = {
    ...(isOfType(schema, 'array') && !('items' in schema) && { items: {} }),
    ...(isOfType(schema, 'object') && !properties && { properties: {} }),
    ...(Array.isArray(required) &&
      required.some(isUnknown) && { required: required.filter((name) => !isUnknown(name)) }),
  }
  return Object.keys(missing).length > 0 ? { ...schema, ...missing } : schema
}

const isOfType = ({ type }: Schema, name: string) => [type].flat().includes(name)

const ANY_VALUE = { anyOf: ['string', 'number', 'boolean', 'object'].map((type) => ({ type })) }

/** Kimi takes a narrow form: a type everywhere, but none beside its branches, and a reference alone. */
function fitForKimi({ ...schema }: Schema): Schema {
  if ('$ref' in schema) return { $ref: schema['$ref'] }
  if (Array.isArray(schema['items']))
    Object.assign(schema, { prefixItems: schema['items'], items: ANY_VALUE })
  for (const name of ['anyOf', 'oneOf'] as const) {
    const { type, [name]: branches } = schema
    if (type === undefined || !Array.isArray(branches)) continue
    delete schema['type']
    schema[name] = branches.map((branch: unknown) =>
      isRecord(branch) && !('$ref' in branch) ? { type, ...branch } : branch,
    )
  }
  const properties = schema['properties']
  if (isRecord(properties)) schema['properties'] = mapEntries(properties, (_name, value) => withType(value))
  return schema
}

function withType(property: unknown): unknown {
  if (!isRecord(property) || ['type', '$ref', ...COMBINATORS].some((key) => key in property)) return property
  const [value = property['const']] = listOf(property['enum'])
  if (value !== undefined) return { type: typeof value, ...property }
  const shape = 'properties' in property ? 'object' : 'items' in property ? 'array' : undefined
  return shape ? { type: shape, ...property } : { ...ANY_VALUE, ...property }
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

/** Changes the schemas at any depth, the innermost first; the same object comes back when nothing has changed. */
function mapSchemas<T>(schema: T, change: (schema: Schema) => Schema): T {
  if (!isRecord(schema)) return schema
  const inner = (value: unknown): unknown => mapSchemas(value, change)
  const changed = mapEntries(schema, (key, value) => {
    if (SCHEMA_MAPS.has(key) && isRecord(value)) return mapEntries(value, (_name, entry) => inner(entry))
    if ((SCHEMA_LISTS.has(key) || SCHEMA_VALUES.has(key)) && Array.isArray(value))
      return mapChanged(value as unknown[], inner)
    return SCHEMA_VALUES.has(key) ? inner(value) : value
  })
  return change(changed) as T
}

function mapEntries<T extends Schema>(record: T, change: (key: string, value: unknown) => unknown): T {
  const entries = Object.entries(record)
  const changed = entries.map(([key, value]) => [key, change(key, value)] as const)
  if (changed.every(([, value], index) => value === entries[index]![1])) return record
  return Object.fromEntries(changed) as T
}
