import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { expect, it } from 'vitest'
import { z } from 'zod'

import { createToolServer, defineTool } from './toolServer'

it('offers tools whose faults the model can read', async () => {
  const divide = defineTool({
    name: 'divide',
    description: 'Divides two numbers',
    input: z.object({ a: z.number(), b: z.number().default(1) }),
    call: ({ a, b }) => {
      if (b === 0) throw new Error('Nobody divides by zero')
      return String(a / b)
    },
  })
  const [near, far] = InMemoryTransport.createLinkedPair()
  await createToolServer('numbers', [divide]).connect(far)
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(near)

  const { tools } = await client.listTools()
  expect(tools[0]).toMatchObject({ name: 'divide', inputSchema: { type: 'object', required: ['a'] } })
  const call = async (given: object) => {
    const { content, isError } = await client.callTool({ name: 'divide', arguments: { ...given } })
    return [(content as { text: string }[])[0]!.text, isError === true]
  }
  expect(await call({ a: 6 })).toEqual(['6', false])
  expect(await call({ a: 6, b: 0 })).toEqual(['Nobody divides by zero', true])
  expect(await call({ a: 'six' })).toEqual([expect.stringContaining('Invalid arguments for divide'), true])
  await client.close()
})
