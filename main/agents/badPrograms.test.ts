import { chmodSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it, vi } from 'vitest'

import { testAgents } from '@tests/support/testAgents'

import { SessionProgram } from './session/SessionProgram'

const program = vi.hoisted(() => ({ path: '/nowhere/claude' }))
vi.mock('./settings/executable', () => ({ resolveClaudeExecutablePath: () => program.path }))

it.each([
  ['is missing', undefined, /nowhere|ENOENT|not found/],
  ['dies', 'echo "This license has expired" >&2; exit 3', /license has expired/],
  [
    'may not do everything as root',
    'echo "--dangerously-skip-permissions cannot be used with root/sudo privileges" >&2; exit 1',
    /Choose another permission mode/,
  ],
  ['prints nonsense', 'echo "Welcome!"; cat > /dev/null', /Welcome/],
])('says so when the program %s, and starts it no second time', async (_, script, message) => {
  const { app, openSession } = await testAgents()
  const spawn = vi.spyOn(app.get('ClaudeCodeProcessManager'), 'spawn')
  if (script) {
    program.path = path.join(app.folder, 'claude')
    writeFileSync(program.path, `#!/bin/sh\n${script}\n`)
    chmodSync(program.path, 0o755)
  }
  const session = openSession()
  await session.say('Hello')
  const [, answer] = await session.untilQuiet()
  expect(answer).toMatchObject({ status: 'error' })
  expect(JSON.stringify(answer!.data.parts)).toMatch(message)
  expect(spawn.mock.calls.length).toBeLessThan(2)
})

it('says so when the program ends before it is told anything', async () => {
  program.path = '/bin/false'
  const { fits } = SessionProgram.prototype
  vi.spyOn(SessionProgram.prototype, 'fits').mockImplementation(async function (this: SessionProgram, turn) {
    await vi.waitUntil(() => !this.running)
    return fits.call(this, turn)
  })
  const { openSession } = await testAgents()
  const session = openSession()
  await session.say('Hello')
  const [, answer] = await session.untilQuiet()
  expect(answer).toMatchObject({ status: 'error' })
})
