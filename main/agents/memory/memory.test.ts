import {
  appendFileSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

import { expect, it } from 'vitest'

import { application } from '@main/core/application'
import { agentService } from '@main/data/agent/AgentService'
import { DbService } from '@main/data/db/DbService'
import { askToolServer } from '@tests/support/askToolServer'
import { testAgents } from '@tests/support/testAgents'
import { testApp } from '@tests/support/testApp'

import { createAgent } from '../createAgent'
import { createMemoryServer } from './memoryServer'

it('keeps what an agent wants to remember, and nothing outside its folder', async () => {
  await using app = await testApp({ services: { DbService } })
  const agent = await createAgent({ type: 'claude-code', name: 'Ada' })
  const folder = path.join(application.getPath('feature.agents.data'), agent.id, 'memory')
  const ask = await askToolServer(await createMemoryServer({ agent } as never))
  const memory = (input: object) => ask('memory', { ...input })

  writeFileSync(path.join(folder, 'fact.md'), 'Old')
  expect(await memory({ action: 'update', content: 'The sea is green.' })).toBe('Memory updated.')
  expect(readdirSync(folder)).toEqual(['fact.md'])
  expect(readFileSync(path.join(folder, 'fact.md'), 'utf8')).toBe('The sea is green.')

  expect(await memory({ action: 'search' })).toBe('No journal entries found.')
  await memory({ action: 'append', text: 'Deployed the site', tags: ['Work'] })
  appendFileSync(path.join(folder, 'JOURNAL.jsonl'), 'broken\n')
  await memory({ action: 'append', text: 'Watered the plants' })
  const search = async (input: object) =>
    (JSON.parse(await memory({ action: 'search', ...input })) as { text: string }[]).map(({ text }) => text)
  expect(await search({})).toEqual(['Watered the plants', 'Deployed the site'])
  expect(await search({ tag: 'WORK', query: 'deploy' })).toEqual(['Deployed the site'])
  expect(await search({ limit: -3 })).toEqual(['Watered the plants'])

  const outside = path.join(app.folder, 'theirs')
  writeFileSync(outside, 'Theirs')
  rmSync(path.join(folder, 'JOURNAL.jsonl'))
  symlinkSync(outside, path.join(folder, 'JOURNAL.jsonl'))
  expect(await memory({ action: 'append', text: 'x' })).toContain('must be a real file')
  renameSync(folder, `${folder}.moved`)
  symlinkSync(`${folder}.moved`, folder)
  await createMemoryServer({ agent } as never) // The next session begins all the same.
  expect(await memory({ action: 'update', content: 'x' })).toContain('must be a real directory')
  expect(readFileSync(outside, 'utf8')).toBe('Theirs')

  agentService.deleteAgent(agent.id)
  expect(await memory({ action: 'search' })).toContain('Agent not found')
})

it('tells an agent in its next session what it has kept', async () => {
  const { server, openSession } = await testAgents()
  const content = 'The sea is green.'
  server.next(
    { toolCalls: [{ name: 'mcp__agent-memory__memory', input: { action: 'update', content } }] },
    'Kept',
  )
  const first = openSession()
  await first.say('Remember the colour of the sea')
  await first.untilQuiet()

  server.requests.length = 0
  server.next('Green')
  const next = openSession()
  await next.say('What colour is it?')
  await next.untilQuiet()
  expect(JSON.stringify(server.requests[0]!.body)).toContain(content)
})
