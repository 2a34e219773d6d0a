import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { testAgents } from '@tests/support/testAgents'

import { SkillService } from './SkillService'

function putSkill(folder: string, name: string): string {
  mkdirSync(folder, { recursive: true })
  writeFileSync(path.join(folder, 'SKILL.md'), `---\nname: ${name}\ndescription: Knows ${name}\n---\nDo it.`)
  return folder
}

it('offers an agent the skills that are switched on, and those of its folder', async () => {
  const { app, server, workspace, change, openSession } = await testAgents()
  const skills = new SkillService()
  await skills.reconcileSkills()
  const install = (name: string) =>
    skills.installFromDirectory(putSkill(path.join(app.folder, 'from', name), name))
  const tides = await install('Tide tables')
  await install('stars')
  putSkill(path.join(workspace, '.claude/skills/moths'), 'moths')
  change({ skillUpdates: [{ skillId: tides.id, isEnabled: true }] })

  server.next('Hello')
  const session = openSession()
  await session.say('Hello')
  await session.untilQuiet()
  const request = JSON.stringify(server.requests[0]!.body)
  const offered = ['Tide tables', 'stars', 'moths'].filter((name) => request.includes(`Knows ${name}`))
  expect(offered).toEqual(['Tide tables', 'moths'])
})
