import { jsonSchema, tool } from 'ai'
import { expect, it } from 'vitest'

import { type ToolEntry, ToolRegistry, type ToolScope } from './ToolRegistry'

const entry = (name: string, more: Partial<ToolEntry> = {}): ToolEntry => ({
  name,
  namespace: 'web',
  description: '',
  defer: 'never',
  applies: () => true,
  tool: tool({ inputSchema: jsonSchema({ type: 'object' }) }),
  ...more,
})
const scope = { hasFileAttachments: true } as ToolScope

it('offers a request the tools that take part in it', () => {
  const registry = new ToolRegistry()
  const made = tool({ inputSchema: jsonSchema({ type: 'object' }) })
  const fail = () => {
    throw new Error('Not now')
  }
  registry.register(entry('web_search'))
  registry.register(
    entry('read_file', { applies: (given) => given.hasFileAttachments, buildTool: () => made }),
  )
  registry.register(entry('kb_search', { applies: (given) => given.hasAnyKnowledgeBase }))
  registry.register(entry('broken', { applies: fail }))
  registry.register(entry('unbuilt', { buildTool: fail }))
  const active = registry.selectActive(scope)
  expect(active.map(({ name }) => name)).toEqual(['read_file', 'web_search'])
  expect(active[0]!.tool).toBe(made)
})

it('finds tools by any of their words', () => {
  const registry = new ToolRegistry()
  registry.register(entry('fetch', { description: 'Reads a web page' }))
  registry.register(entry('b', { namespace: 'mcp:Pages' }))
  registry.register(entry('a', { namespace: 'file' }))
  expect(registry.getAll({ query: 'PAGE' }).map(({ name }) => name)).toEqual(['b', 'fetch'])
  expect([...registry.getByNamespace().keys()]).toEqual(['file', 'mcp:Pages', 'web'])
  expect(registry.deregister('a') && registry.has('a')).toBe(false)
})
