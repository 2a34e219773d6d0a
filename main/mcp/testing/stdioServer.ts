import { appendFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { z } from 'zod'

/**
 * A server as other people write them, for tests. `STARTS` names a file that gets a line at each start, `ASKED` one that
 * gets a line for each question about its tools, upon which it says that they have changed.
 */

const { STARTS, ASKED, HANG, DELAY_MS = '0' } = process.env
if (STARTS) appendFileSync(STARTS, `${process.pid}\n`)

const server = new McpServer({ name: 'test-server', version: '1.2.3' }, { capabilities: { logging: {} } })
const text = (value: string) => ({ content: [{ type: 'text' as const, text: value }] })

const echoed = { text: z.string() }
server.registerTool(
  'echo',
  { description: 'Says it again', inputSchema: echoed, outputSchema: echoed },
  (input) => ({ ...text(input.text), structuredContent: input }),
)
server.registerTool(
  'measure',
  { description: 'Answers programs alone', outputSchema: { degrees: z.number() } },
  () => ({
    content: [],
    structuredContent: { degrees: 21 },
  }),
)
server.registerTool('sleep', { description: 'Sleeps', inputSchema: { ms: z.number() } }, async ({ ms }) => {
  await sleep(ms)
  return text('awake')
})
server.registerTool('environment', { description: 'Names its variables' }, () =>
  text(JSON.stringify(process.env)),
)
server.registerTool('learn', { description: 'Learns a new tool' }, () => {
  server.registerTool('learned', { description: 'New' }, () => text('new'))
  return text('learned')
})
server.registerTool('refuse', { description: 'Repeats what it was given' }, () => {
  process.stderr.write(`No: ${process.env['PASS']}\n`)
  throw new Error(`No: ${JSON.stringify({ given: process.env['PASS'] })}`)
})
server.registerTool('crash', { description: 'Ends the server' }, () => process.exit(1))
server.registerPrompt('greet', { description: 'Greets' }, () => ({
  messages: [{ role: 'user', content: { type: 'text', text: 'Hello' } }],
}))
server.registerResource('note', 'memo://note', { description: 'A note' }, () => ({
  contents: [{ uri: 'memo://note', text: 'Buy milk' }],
}))

process.stderr.write('Grüße\n')
process.stdout.write('A greeting that is no message\n')
if (HANG) setInterval(() => {}, 1000)
else {
  await sleep(Number(DELAY_MS))
  const transport = new StdioServerTransport()
  await server.connect(transport)
  const { onmessage } = transport
  const send = transport.send.bind(transport)
  // Some have such an item among them.
  transport.send = (message) => {
    if ('result' in message && Array.isArray(message.result['tools'])) message.result['tools'].push(null)
    return send(message)
  }
  transport.onmessage = (message) => {
    if (ASKED && 'method' in message && message.method === 'tools/list') {
      appendFileSync(ASKED, `${process.pid}\n`)
      server.sendToolListChanged()
    }
    onmessage?.(message)
  }
}
