import { expect, it } from 'vitest'

import { findSchemaAtPath, type JsonSchema, projectSchemaSupportedValue } from './configSchema'

const text: JsonSchema = { type: 'string' }
const closed = (properties: Record<string, JsonSchema>): JsonSchema => ({
  type: 'object',
  properties,
  additionalProperties: false,
})

it.each<[string, JsonSchema, string[], JsonSchema | undefined]>([
  ['nothing for a name that a closed object lacks', closed({ a: text }), ['b'], undefined],
  ['anything below a name that an open one lacks', { properties: {} }, ['b', 'c'], {}],
  ['what all members have in common', { additionalProperties: closed({ a: text }) }, ['*', 'a'], text],
  ['members of a list', { type: 'array', items: text }, ['[]'], text],
  ['nothing below a text', text, ['a'], undefined],
  [
    'the one alternative that knows the name',
    { anyOf: [text, closed({ a: text })] },
    ['a'],
    { allOf: [{}, text] },
  ],
  [
    'nothing when no alternative does',
    { properties: { a: text }, oneOf: [text, closed({})] },
    ['a'],
    undefined,
  ],
  ['nothing when one of all conditions doesn’t', { allOf: [{}, closed({})] }, ['a'], undefined],
])('finds %s', (_, schema, path, expected) => {
  expect(findSchemaAtPath(schema, path)).toEqual(expected)
})

it.each<[string, JsonSchema, unknown, unknown]>([
  ['without what the schema doesn’t know', closed({ a: {} }), { a: 1, b: 2 }, { a: 1 }],
  ['inside lists', { items: closed({ a: {} }) }, [{ a: 1, b: 2 }, 'x'], [{ a: 1 }, 'x']],
  [
    'by the alternative that fits',
    { anyOf: [text, { type: 'object', properties: { kind: { const: 'x' } } }, closed({ kind: text })] },
    { kind: 'y', more: 1 },
    { kind: 'y' },
  ],
  [
    'by all alternatives when none fits',
    { oneOf: [closed({ a: text }), closed({ b: text })] },
    { a: 1, b: 2, c: 3 },
    { a: 1, b: 2 },
  ],
])('keeps a value %s', (_, schema, value, expected) => {
  expect(projectSchemaSupportedValue(schema, value)).toEqual(expected)
})
