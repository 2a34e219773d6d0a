import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { testAgents } from '@tests/support/testAgents'

const textOf = ({ data }: { data: { parts: object[] } }) =>
  data.parts.flatMap((part) => ('text' in part ? part.text : [])).join('')

it('answers, and goes on with the conversation after a restart', async () => {
  const { app, server, openSession } = await testAgents()
  const session = openSession()
  server.next('Good morning')
  await session.say('Hello, my name is Ann')
  const messages = await session.untilQuiet()
  expect(messages.map(textOf)).toEqual(['Hello, my name is Ann', 'Good morning'])
  expect(messages[1]).toMatchObject({ status: 'success', runtimeResumeToken: expect.any(String) })

  await app.restart()
  server.requests.length = 0
  server.next('Ann')
  await session.say('What is my name?')
  expect((await session.untilQuiet()).map(textOf).at(-1)).toBe('Ann')
  expect(JSON.stringify(server.requests.at(-1)!.body)).toContain('my name is Ann')
})

it('asks before it changes a file, and does what it may', async () => {
  const { app, server, workspace, openSession } = await testAgents()
  const session = openSession()
  const file = path.join(workspace, 'notes.txt')
  const write = { name: 'Write', input: { file_path: file, content: 'The sun rose at six.' } }
  server.next({ toolCalls: [write] }, 'Done')
  await session.say('Say when the sun rose')
  const { approvalId } = await session.untilAsked()
  expect(existsSync(file)).toBe(false)
  await app
    .get('AiService')
    .respondToolApproval({ approvalId, approved: true, topicId: session.topicId }, null)
  expect((await session.untilQuiet()).map(textOf).at(-1)).toBe('Done')
  expect(readFileSync(file, 'utf8')).toBe('The sun rose at six.')
})

it('hears what is said while it works, and answers it in a message of its own', async () => {
  const { server, openSession, change } = await testAgents()
  change({ configuration: { permission_mode: 'acceptEdits' } })
  const session = openSession()
  const release = Promise.withResolvers<void>()
  const first = { text: 'First I look.', toolCalls: [{ name: 'Bash', input: { command: 'ls' } }] }
  server.next(async () => {
    await release.promise
    return first
  }, 'Bread it is.')
  await session.say('Bake a cake')
  await session.say('No, bread')
  release.resolve()
  const messages = await session.untilQuiet()
  expect(messages.map(textOf)).toEqual(['Bake a cake', 'First I look.', 'No, bread', 'Bread it is.'])
  expect(JSON.stringify(server.requests.at(-1)!.body)).toContain('No, bread')
  expect(server.requests.filter(({ call }) => call)).toHaveLength(2)
})
