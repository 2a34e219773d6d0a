import Database from 'better-sqlite3'
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it, onTestFinished } from 'vitest'

import { OLD, SECRET } from '@tests/support/oldProfile/ids'
import { writeFiles } from '@tests/support/oldProfile/files'
import { testApp } from '@tests/support/testApp'

import { application } from '../../core/application'
import { AgentService } from '../../data/agent/AgentService'
import { AgentChannelService } from '../../data/channel/AgentChannelService'
import {
  agentChannelTaskTable,
  agentSessionMessageTable,
  agentSessionTable,
  agentWorkspaceTable,
  jobScheduleTable,
  userModelTable,
  userProviderTable,
} from '../../data/db/schema'
import { McpServerService } from '../../data/mcp/McpServerService'
import { testMigration } from '../../data/migration/testMigration'
import { AgentsMigrator } from './AgentsMigrator'

function openOldAgents(): Database.Database {
  const userData = application.getPath('app.userdata')
  writeFiles(userData, false)
  const old = new Database(path.join(userData, 'Data/agents.db'))
  onTestFinished(() => void old.close())
  return old
}

const read = (...segments: string[]) => readFileSync(path.join(...segments), 'utf8')

it('brings back agents with their sessions, tasks, bots and files, also when it begins anew', async () => {
  await using _ = await testApp({ services: {} })
  const userData = application.getPath('app.userdata')
  const old = openOldAgents()
  const skill = path.join(userData, '.claude/skills/timetables')
  mkdirSync(skill, { recursive: true })
  writeFileSync(path.join(skill, 'SKILL.md'), '# Timetables')

  for (let run = 0; run < 2; run += 1) {
    const migration = testMigration()
    const { db, database, ids } = migration
    const server = new McpServerService(database).create({ name: 'Files' })
    ids.set('mcpServer', OLD.mcpServer, server.id)
    const { skipped, warned } = await migration.run(new AgentsMigrator(), { agents: old })
    expect(skipped).toEqual(['without_owner: Lost'])
    expect(warned).toEqual([
      'agent_without_model: Conductor',
      'agent_without_model: Without tools',
      'without_runs: Every morning',
    ])

    const { agents } = new AgentService(database).listAgents()
    const [conductor] = agents
    expect(agents.map(({ name }) => name)).toEqual(['Conductor', 'Without tools'])
    expect(conductor).toMatchObject({
      instructions: 'Be on time.',
      mcps: [server.id],
      configuration: { avatar: '🚄', env_vars: { TOKEN: `${SECRET}-agent` } },
    })

    const session = db.select().from(agentSessionTable).get()!
    expect(session).toMatchObject({ name: 'To Vienna', agentId: conductor!.id })
    const messages = db.select().from(agentSessionMessageTable).all()
    expect(
      messages.map(({ role, data, runtimeResumeToken }) => [role, data.parts, runtimeResumeToken]),
    ).toEqual([
      ['user', [{ type: 'text', text: 'When do we leave?' }], null],
      ['assistant', [{ type: 'text', text: 'At eight in the evening.' }], OLD.resumeToken],
      ['user', [{ type: 'text', text: 'no JSON' }], null],
    ])

    const workspace = db.select().from(agentWorkspaceTable).get()!
    expect(workspace.type).toBe('system')
    expect(read(workspace.path, 'plan.txt')).toBe(run === 0 ? 'Vienna' : 'Vienna and back')
    // It has gone on there since.
    writeFileSync(path.join(workspace.path, 'plan.txt'), 'Vienna and back')
    expect(existsSync(path.join(workspace.path, 'SOUL.md'))).toBe(false)
    const folder = path.join(application.getPath('feature.agents.data'), conductor!.id)
    expect(read(folder, 'SOUL.md')).toBe('You are patient.')
    expect(read(folder, 'memory/FACT.md')).toBe('The person likes trains.')
    const project = workspace.path.replaceAll(/[^A-Za-z0-9]/g, '-')
    expect(read(userData, 'Data/Claude/projects', project, `${OLD.resumeToken}.jsonl`)).toContain('Hello')
    expect(read(userData, 'Data/Skills/timetables/SKILL.md')).toBe('# Timetables')

    const tasks = db.select().from(jobScheduleTable).all()
    expect(tasks.map(({ name, enabled, trigger }) => [name, enabled, trigger.kind])).toEqual([
      ['Every morning', true, 'cron'],
      ['Last year', false, 'once'],
    ])
    const [channel] = new AgentChannelService(database).listChannels()
    expect(channel).toMatchObject({ sessionId: session.id, config: { bot_token: `${SECRET}-bot` } })
    expect(db.select().from(agentChannelTaskTable).all()).toEqual([
      { channelId: channel!.id, taskId: tasks[0]!.id },
    ])
  }
})

it('says of sessions on the own account that they begin anew', async () => {
  await using _ = await testApp({ services: {} })
  const old = openOldAgents()
  old.exec(`UPDATE agents SET model = 'claude-code:sonnet'`)
  const migration = testMigration()
  migration.db
    .insert(userProviderTable)
    .values({ providerId: 'claude-code', name: 'Own', orderKey: 'a' })
    .run()
  migration.db
    .insert(userModelTable)
    .values({
      id: 'claude-code::sonnet',
      providerId: 'claude-code',
      modelId: 'sonnet',
      presetModelId: 'sonnet',
      orderKey: 'a',
    })
    .run()
  const { warned } = await migration.run(new AgentsMigrator(), { agents: old })
  expect(warned).toContain('begins_anew: To Vienna')
})

it('brings back a task without the bot that it told, when nobody knows that platform any more', async () => {
  await using _ = await testApp({ services: {} })
  const old = openOldAgents()
  old.exec(`UPDATE channels SET type = 'pigeon'`)
  const { skipped } = await testMigration().run(new AgentsMigrator(), { agents: old })
  expect(skipped).toEqual(['missing_file: Timetables', 'without_owner: Lost', 'damaged: Platform 9'])
})

it('leaves out messages of an older database that name no session', async () => {
  await using _ = await testApp({ services: {} })
  const old = openOldAgents()
  old.exec('ALTER TABLE session_messages DROP COLUMN session_id')
  const { skipped } = await testMigration().run(new AgentsMigrator(), { agents: old })
  expect(skipped).toContain('without_owner: ')
})

it('brings back what can be read of a damaged database', async () => {
  await using _ = await testApp({ services: {} })
  const whole = openOldAgents()
  const page = whole
    .prepare(`SELECT rootpage FROM sqlite_master WHERE name = 'session_messages'`)
    .pluck()
    .get()
  const bytes = whole.serialize()
  const size = whole.pragma('page_size', { simple: true }) as number
  bytes.fill(0xff, size * (Number(page) - 1), size * Number(page))
  const migration = testMigration()
  const { skipped } = await migration.run(new AgentsMigrator(), { agents: new Database(bytes) })
  expect(skipped).toContain('lost_store: session_messages')
  expect(migration.db.select().from(agentSessionTable).get()).toMatchObject({ name: 'To Vienna' })
  const none = { agents: new Database(Buffer.alloc(8192, 'no database')) }
  expect((await testMigration().run(new AgentsMigrator(), none)).skipped).toContain('lost_store: agents')
})

// An administrator may read everything.
it.skipIf(!process.getuid?.())(
  'brings back the rest where agents have left folders that nobody may read',
  async () => {
    await using _ = await testApp({ services: {} })
    const old = openOldAgents()
    old.exec(`UPDATE sessions SET agent_id = '${OLD.agent}'`)
    const userData = application.getPath('app.userdata')
    const places = [`Data/Agents/${OLD.agent.slice(-9)}/database`, '.claude/cache']
    const closed = places.map((place) => path.join(userData, place))
    for (const folder of closed) mkdirSync(folder, { mode: 0 })
    const { warned } = await testMigration()
      .run(new AgentsMigrator(), { agents: old })
      .finally(() => closed.forEach((folder) => chmodSync(folder, 0o700)))
    expect(warned).toEqual(
      expect.arrayContaining([...closed.map((folder) => `unreadable_file: ${folder}`), 'without_work: Lost']),
    )
  },
)
