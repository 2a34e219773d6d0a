import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'

import { expect, it, onTestFinished, vi } from 'vitest'

import type { AgentSessionMessage } from '@shared/data/agent'

import { startModelServer } from '@tests/modelServer'
import { bundleProgram, startProgram } from '@tests/support/ownProcess'

const ROOT = path.resolve(import.meta.dirname, '../..')

it('goes on with a session in whose first turn everything was killed', async () => {
  const source = path.join(ROOT, 'tests/support/agentProgram.ts')
  const script = await bundleProgram(source, path.join(ROOT, 'dist/agentsTest'))
  const server = await startModelServer()
  const folder = mkdtempSync(path.join(tmpdir(), 'vorelith-agents-'))
  onTestFinished(async () => {
    await server.stop()
    rmSync(folder, { recursive: true, force: true })
  })
  const start = (task: string) => startProgram(script, folder, server.url, task)

  const input = { file_path: path.join(folder, 'poem.txt'), content: 'The sun is out' }
  server.next({ text: 'Gladly.', toolCalls: [{ name: 'Write', input }] }, 'Here it is.')
  const first = start('begin')
  await once(first.stdout, 'data')
  // Not everything is written down at once.
  const journals = path.join(folder, 'userData/Data/zentri-studio.sqlite-answers')
  await vi.waitFor(() => {
    const written = readdirSync(journals).map((name) => readFileSync(path.join(journals, name), 'latin1'))
    expect(written.join()).toContain('tool-approval-request')
  })
  first.kill('SIGKILL')
  await once(first, 'exit')

  const messages = JSON.parse(await text(start('go-on').stdout)) as AgentSessionMessage[]
  const [question, answer] = messages.toReversed()
  expect(question!.data.parts).toMatchObject([{ text: 'Write a poem' }])
  expect(answer).toMatchObject({
    status: 'error',
    data: { parts: [{ text: 'Gladly.' }, { toolName: 'Write', state: 'output-error' }] },
  })
  const asked = JSON.stringify(server.requests.at(-1)!.body)
  for (const said of ['Write a poem', 'The sun is out', 'Go on']) expect(asked).toContain(said)
})
