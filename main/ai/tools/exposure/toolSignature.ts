import { asSchema, type FlexibleSchema } from 'ai'

import { isRecord } from '@shared/utils/isRecord'

import type { ToolEntry } from '../ToolRegistry'

/** How a model is told what a tool takes, without the whole schema. */

const MAX_NESTING_DEPTH = 3

/** Nothing when it can't be told. */
export async function serializeToolSchema(
  inputSchema: FlexibleSchema<unknown> | undefined,
): Promise<object | undefined> {
  const schema: unknown = inputSchema && (await asSchema(inputSchema).jsonSchema)
  return isRecord(schema) ? schema : undefined
}

export async function buildToolStub({ name, description, tool }: ToolEntry): Promise<string> {
  const own = typeof tool.description === 'string' ? tool.description : ''
  return schemaToJSDoc(name, own || description, await serializeToolSchema(tool.inputSchema))
}

export function schemaToJSDoc(name: string, description: string, schema: unknown): string {
  const lines = paramLines(schema, 'params')
  const params = lines.length > 0 ? [' *', ' * @param {Object} params - Parameters', ...lines] : []
  // A description must not end the comment.
  const text = (description.trim() || name).replaceAll('*/', '*\\/').replaceAll('\n', '\n * ')
  return ['/**', ` * ${text}`, ...params, ' */', `function ${name}(params) {}`].join('\n')
}

function paramLines(schema: unknown, prefix: string, depth = 0): string[] {
  if (depth >= MAX_NESTING_DEPTH || !isRecord(schema) || !isRecord(schema['properties'])) return []
  const required = Array.isArray(schema['required']) ? schema['required'] : []
  return Object.entries(schema['properties'])
    .toSorted(([a], [b]) => a.localeCompare(b))
    .flatMap(([name, given]) => {
      const property = isRecord(given) ? given : {}
      const isRequired = required.includes(name)
      const path = `${prefix}.${name}`
      const words = typeof property['description'] === 'string' ? property['description'].trim() : ''
      const suffix = [words.split('\n')[0], isRequired && '(required)'].filter(Boolean).join(' ')
      const line = ` * @param {${typeOf(property)}} ${isRequired ? path : `[${path}]`}`
      return [
        suffix ? `${line} - ${suffix}` : line,
        ...(property['type'] === 'object' ? paramLines(property, path, depth + 1) : []),
        ...(property['type'] === 'array' ? itemLines(property['items'], path, depth) : []),
      ]
    })
}

const itemLines = (items: unknown, path: string, depth: number): string[] =>
  isRecord(items) && items['type'] === 'object' ? paramLines(items, `${path}[]`, depth + 1) : []

function typeOf({ enum: values, type }: Record<string, unknown>): string {
  if (Array.isArray(values) && values.length > 0) {
    return values.map((value) => JSON.stringify(value)).join('|')
  }
  return [type].flat().map(nameOf).join('|')
}

const nameOf = (type: unknown): string => (typeof type === 'string' && NAMES[type]) || '*'

const NAMES: Record<string, string> = {
  string: 'string',
  number: 'number',
  integer: 'number',
  boolean: 'boolean',
  array: 'Array',
  object: 'Object',
}
