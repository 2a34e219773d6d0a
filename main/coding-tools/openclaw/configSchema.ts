import { isRecord } from '@shared/utils/isRecord'

/** As much of JSON Schema as OpenClaw needs to describe its settings. */
export interface JsonSchema {
  type?: string | readonly string[]
  const?: unknown
  enum?: readonly unknown[]
  properties?: Readonly<Record<string, JsonSchema>>
  additionalProperties?: boolean | JsonSchema
  items?: JsonSchema | readonly JsonSchema[]
  allOf?: readonly JsonSchema[]
  anyOf?: readonly JsonSchema[]
  oneOf?: readonly JsonSchema[]
}

const PERMISSIVE: JsonSchema = {}

const isList = (items: JsonSchema | readonly JsonSchema[] | undefined): items is readonly JsonSchema[] =>
  Array.isArray(items)

// ---- where a value would stand ----------------------------------------------------------------------------------

/**
 * What holds for the value at a path, where "[]" stands for the members of a list and "*" for any name. Nothing when no
 * value can stand there.
 */
export function findSchemaAtPath(schema: JsonSchema, path: readonly string[]): JsonSchema | undefined {
  const [segment, ...rest] = path
  if (segment === undefined) return schema
  const child = segment === '[]' ? findItems(schema) : findMember(schema, segment)
  const direct = child && findSchemaAtPath(child, rest)
  if (!direct) return undefined

  const constraints = [direct]
  for (const branch of schema.allOf ?? []) {
    const found = findSchemaAtPath(branch, path)
    if (!found) return undefined
    constraints.push(found)
  }
  for (const branches of [schema.anyOf, schema.oneOf]) {
    if (!branches) continue
    const found = branches.flatMap((branch) => findSchemaAtPath(branch, path) ?? [])
    if (found.length === 0) return undefined
    constraints.push(found.length === 1 ? found[0]! : { anyOf: found })
  }
  return constraints.length === 1 ? direct : { allOf: constraints }
}

function findItems(schema: JsonSchema): JsonSchema | undefined {
  if (!admits(schema, 'array')) return undefined
  return isList(schema.items) ? { anyOf: schema.items } : (schema.items ?? PERMISSIVE)
}

function findMember(schema: JsonSchema, name: string): JsonSchema | undefined {
  if (!admits(schema, 'object')) return undefined
  const { properties = {}, additionalProperties = true } = schema
  if (name !== '*' && Object.hasOwn(properties, name)) return properties[name]
  if (typeof additionalProperties === 'object') return additionalProperties
  return additionalProperties ? PERMISSIVE : undefined
}

const admits = ({ type }: JsonSchema, wanted: string): boolean =>
  type === undefined || [type].flat().includes(wanted)

// ---- whether a value fits ---------------------------------------------------------------------------------------

export const schemaTypeMatches = (type: JsonSchema['type'], value: unknown): boolean =>
  type === undefined || [type].flat().some((name) => isOfType(name, value))

function isOfType(name: string, value: unknown): boolean {
  if (name === 'null') return value === null
  if (name === 'array') return Array.isArray(value)
  if (name === 'object') return isRecord(value)
  if (name === 'integer') return Number.isInteger(value)
  return typeof value === name
}

export function schemaValueMatches(schema: JsonSchema, value: unknown): boolean {
  const matches = (branch: JsonSchema) => schemaValueMatches(branch, value)
  return (
    schemaTypeMatches(schema.type, value) &&
    (!('const' in schema) || schema.const === value) &&
    (schema.enum?.includes(value) ?? true) &&
    (schema.anyOf?.some(matches) ?? true) &&
    (schema.oneOf?.some(matches) ?? true) &&
    (schema.allOf?.every(matches) ?? true) &&
    (!isRecord(value) ||
      Object.entries(schema.properties ?? {}).every(
        ([name, member]) => !Object.hasOwn(value, name) || schemaValueMatches(member, value[name]),
      ))
  )
}

// ---- what is left of a value ------------------------------------------------------------------------------------

/** The value without the members that the schema doesn't know. Other versions of the program know others. */
export function projectSchemaSupportedValue(schema: JsonSchema, value: unknown): unknown {
  let projected = projectDirectSchemaValue(schema, value)
  for (const branch of schema.allOf ?? []) projected = projectSchemaSupportedValue(branch, projected)
  for (const branches of [schema.anyOf, schema.oneOf]) {
    if (!branches?.length) continue
    const matching = branches.filter((branch) => schemaValueMatches(branch, value))
    const alternatives = (matching.length > 0 ? matching : branches).map((branch) =>
      projectSchemaSupportedValue(branch, projected),
    )
    projected = mergeAlternativeProjections(alternatives)
  }
  return projected
}

export function projectDirectSchemaValue(schema: JsonSchema, value: unknown): unknown {
  if (Array.isArray(value)) {
    const { items } = schema
    return value.map((element: unknown, at) => {
      const own = isList(items) ? items[at] : items
      return own ? projectSchemaSupportedValue(own, element) : element
    })
  }
  const { properties, additionalProperties } = schema
  if (!isRecord(value) || (!properties && additionalProperties === undefined)) return value
  const members = Object.entries(value).flatMap(([name, member]) => {
    if (properties && Object.hasOwn(properties, name))
      return [[name, projectSchemaSupportedValue(properties[name]!, member)]]
    if (typeof additionalProperties === 'object')
      return [[name, projectSchemaSupportedValue(additionalProperties, member)]]
    return additionalProperties === false ? [] : [[name, member]]
  })
  return Object.fromEntries(members)
}

/** Whatever one of the alternatives has kept. */
export function mergeAlternativeProjections(values: readonly unknown[]): unknown {
  if (values.length === 1) return values[0]
  if (values.every((value) => Array.isArray(value))) {
    const length = Math.max(...values.map((list) => list.length))
    return Array.from({ length }, (_, at) =>
      mergeAlternativeProjections(values.flatMap((list) => (at < list.length ? [list[at]] : []))),
    )
  }
  if (!values.every(isRecord)) return values[0]
  const names = new Set(values.flatMap((value) => Object.keys(value)))
  return Object.fromEntries(
    [...names].map((name) => {
      const members = values.flatMap((value) => (Object.hasOwn(value, name) ? [value[name]] : []))
      return [name, mergeAlternativeProjections(members)]
    }),
  )
}
