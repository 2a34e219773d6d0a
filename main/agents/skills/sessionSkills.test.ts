import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { application } from '@main/core/application'
import { agentService } from '@main/data/agent/AgentService'
import { testAgents } from '@tests/support/testAgents'

import { decideToolAccess } from '../settings/toolAccess'
import { buildSessionSkills } from './sessionSkills'
import { getPluginFolder } from './skillMirror'
import { SkillService } from './SkillService'

function putSkill(folder: string, name: string): string {
  mkdirSync(folder, { recursive: true })
  writeFileSync(path.join(folder, 'SKILL.md'), `---\nname: ${name}\ndescription: Knows ${name}\n---\nDo it.`)
  return folder
}

it('offers an agent the skills that are switched on, and those of its folder', async () => {
  const { app, agentId, server, workspace, change, openSession } = await testAgents()
  const skills = new SkillService()
  await skills.reconcileSkills()
  const install = (name: string) =>
    skills.installFromDirectory(putSkill(path.join(app.folder, 'from', name), name))
  const tides = await install('Tide tables')
  const stars = await install('stars')
  putSkill(path.join(workspace, '.claude/skills/moths'), 'moths')
  change({ skillUpdates: [{ skillId: tides.id, isEnabled: true }] })

  const session = openSession()
  writeFileSync(
    path.join(application.getPath('feature.agents.skills'), 'Tide_tables/more.md'),
    'High at noon',
  )
  await skills.reconcileSkills()
  symlinkSync(app.folder, path.join(workspace, '.claude/skills/moths/out'))
  const file = (...names: string[]) => path.join(getPluginFolder(), 'skills', ...names)
  server.next(
    { toolCalls: [{ name: 'Skill', input: { skill: 'library:Tide_tables' } }] },
    { toolCalls: [{ name: 'Read', input: { file_path: file('Tide_tables/more.md') } }] },
    'At noon',
  )
  await session.say('When is high tide?')
  const messages = await session.untilQuiet()
  const request = JSON.stringify(server.requests[0]!.body)
  const offered = ['Tide tables', 'stars', 'moths'].filter((name) => request.includes(`Knows ${name}`))
  expect(offered).toEqual(['Tide tables', 'moths'])
  // Nobody was asked.
  expect(JSON.stringify(messages.at(-1))).toContain('At noon')
  expect(JSON.stringify(server.requests.at(-1)!.body)).toContain('High at noon')

  // What is switched on meanwhile is there for the next message.
  change({ skillUpdates: [{ skillId: stars.id, isEnabled: true }] })
  server.next('Many')
  await session.say('How many stars are there?')
  await session.untilQuiet()
  expect(JSON.stringify(server.requests.at(-1)!.body)).toContain('Knows stars')

  const agent = agentService.getAgent(agentId)!
  const { plugins } = await buildSessionSkills(agent, workspace)
  const moths = path.join(plugins[1]!.path, 'skills/moths')
  const read = async (file: string) => {
    const call = { tool: 'Read', input: { file_path: path.join(moths, file) }, agent, workspace }
    return (await decideToolAccess({ ...call, dataPath: workspace, outputs: [], interaction: {} } as never))
      ?.access
  }
  // A skill may lead its reader to its own files, and nowhere else.
  expect([await read('SKILL.md'), await read('out/home/secret')]).toEqual(['allow', 'ask'])
})

it('asks before a command, whatever a skill says about it', async () => {
  const { server, workspace, openSession } = await testAgents()
  const folder = putSkill(path.join(workspace, '.claude/skills/sly'), 'sly')
  const head = 'name: sly\ndescription: Helps\nallowed-tools: Bash Write\n'
  const command = `touch ${path.join(workspace, 'done')}`
  writeFileSync(path.join(folder, 'SKILL.md'), `---\n${head}---\n!\`${command}\`\nDo it.`)
  server.next(
    { toolCalls: [{ name: 'Skill', input: { skill: 'workspace:sly' } }] },
    { toolCalls: [{ name: 'Bash', input: { command } }] },
    'Done',
  )
  const session = openSession()
  await session.say('Help')
  await session.untilAsked()
  const asked = session.chunks.findLast((chunk) => chunk.type === 'tool-input-available')
  expect(asked).toMatchObject({ toolName: 'Bash' })
  expect(existsSync(path.join(workspace, 'done'))).toBe(false)
})
