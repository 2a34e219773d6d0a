import { expect, it } from 'vitest'

import {
  buildFunctionCallToolName,
  isFunctionCallToolNameForServer,
  parseFunctionCallToolName,
  toCamelCase,
} from './toolNames'

it.each([
  ['My Server', 'myServer'],
  ['my_server', 'myServer'],
  ['MyServer', 'myserver'],
  ['123abc', '_123abc'],
  [' files-- ', 'files'],
  ['天气', ''],
])('writes %s as %s', (text, name) => expect(toCamelCase(text)).toBe(name))

it('cuts names that are too long, and still knows their server', () => {
  const exact = buildFunctionCallToolName('files', 'x'.repeat(51))
  expect(exact).toBe(`mcp__files__${'x'.repeat(51)}`)
  for (const [server, tool] of [
    ['files', 'x'.repeat(52)],
    ['a long server name '.repeat(4), 'read'],
  ] as const) {
    const name = buildFunctionCallToolName(server, tool)
    expect(name).toHaveLength(63)
    expect(isFunctionCallToolNameForServer(server, name)).toBe(true)
    expect(isFunctionCallToolNameForServer(`other ${server}`, name)).toBe(false)
  }
})

it('takes a name apart at its last separator', () => {
  expect(parseFunctionCallToolName('mcp__a__b__c')).toEqual({ serverPart: 'a__b', toolPart: 'c' })
  for (const name of ['mcp__tool', 'mcp____x', 'mcp__x__', 'read']) {
    expect(parseFunctionCallToolName(name)).toBeUndefined()
  }
})
