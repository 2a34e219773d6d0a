import { AGENT_TASK_TYPE, writeTaskSessionReuse } from '@shared/data/agentTask'
import type { AgentChannel } from '@shared/data/channel'
import type { McpServerRecord } from '@shared/data/mcp'
import { type TestApi, testApi } from '@tests/support/testApi'
import { beforeEach, describe, expect, it } from 'vitest'

import { agentChannelService } from '../channel/AgentChannelService'
import { agentTable, jobScheduleTable, jobTable } from '../db/schema'
import { mcpServerService } from '../mcp/McpServerService'
import { agentGlobalSkillService } from './AgentGlobalSkillService'

let api: TestApi
beforeEach(async () => {
  api = await testApi()
  const agent = (id: string) => ({ id, name: id, type: 'claude-code', orderKey: 'a0' })
  dbOf()
    .insert(agentTable)
    .values([agent('ada'), agent('eve')])
    .run()
})
const dbOf = () => api.app.get('DbService').getDb()
const SECRET = 'secret-0123456789'

describe('MCP servers', () => {
  const create = (name: string, more = {}): Promise<McpServerRecord> =>
    api.post('/mcp-servers', { body: { name, ...more } })
  const list = async (): Promise<McpServerRecord[]> => {
    const { items }: { items: McpServerRecord[] } = await api.get('/mcp-servers')
    return items
  }

  it('show their secrets only where they are edited, and keep those that come back masked', async () => {
    const env = { API_KEY: SECRET, MODE: 'fast' }
    const { id } = await create('search', {
      type: 'stdio',
      command: 'npx',
      env,
      headers: { Authorization: SECRET },
      args: ['--key', SECRET],
      baseUrl: `https://search.test/mcp?key=${SECRET}`,
      registryUrl: `https://me:${SECRET}@packages.test`,
    })
    const [listed] = await list()
    expect(JSON.stringify(listed)).not.toContain(SECRET)
    expect(dbOf().$client.serialize().includes(SECRET)).toBe(false)
    expect(await api.get(`/mcp-servers/${id}`)).toMatchObject({ env })

    const changed = { ...listed!.env, MODE: 'slow' }
    await api.patch(`/mcp-servers/${id}`, {
      body: { env: changed, headers: listed!.headers, isActive: true },
    })
    expect(mcpServerService.getById(id)).toMatchObject({
      env: { API_KEY: SECRET, MODE: 'slow' },
      headers: { Authorization: SECRET },
    })
  })

  it('lose a field that is given without a value and keep all others', async () => {
    const { id } = await create('a', { timeout: 5, description: 'text' })
    expect(await api.patch(`/mcp-servers/${id}`, { body: { timeout: undefined } })).toEqual({
      id,
      name: 'a',
      description: 'text',
      sortOrder: 0,
      isActive: false,
      createdAt: expect.any(String),
      updatedAt: expect.any(String),
    })
    await expect(api.patch(`/mcp-servers/${id}`, { body: { url: 'x' } })).rejects.toMatchObject({
      status: 422,
    })
  })

  it('stand in the order of the user', async () => {
    const [a, b, c] = [await create('a'), await create('b'), await create('c')]
    const moves = [
      { id: c.id, anchor: { position: 'first' } },
      { id: a.id, anchor: { after: b.id } },
    ]
    await api.patch('/mcp-servers/order:batch', { body: { moves } })
    const places = async () => (await list()).map(({ name, sortOrder }) => `${name}${sortOrder}`)
    expect(await places()).toEqual(['c0', 'b1', 'a2'])
    await expect(
      api.patch(`/mcp-servers/${a.id}/order`, { body: { before: 'nobody' } }),
    ).rejects.toMatchObject({
      details: { resource: 'McpServer', id: 'nobody' },
    })
    expect(mcpServerService.findByIdOrName(b.id)).toMatchObject({ name: 'b' })
    expect(mcpServerService.findByIdOrName('b')).toMatchObject({ id: b.id })
  })
})

describe('channels', () => {
  const create = (body: object): Promise<AgentChannel> => api.post('/agent-channels', { body })
  const slack = { type: 'slack', name: 'Team', agentId: 'ada' }

  it('never show their secrets in lists, and keep those that come back masked', async () => {
    const config = { bot_token: SECRET, app_token: `${SECRET}2` }
    const { id } = await create({ ...slack, config })
    const [listed]: AgentChannel[] = await api.get('/agent-channels', { query: { type: 'slack' } })
    expect(JSON.stringify(listed)).not.toContain(SECRET)
    const changed = { ...listed!.config, app_token: 'new', allowed_channel_ids: ['C1'] }
    await api.patch(`/agent-channels/${id}`, { body: { config: changed } })
    expect(agentChannelService.getChannel(id)?.config).toEqual({
      type: 'slack',
      bot_token: SECRET,
      app_token: 'new',
      allowed_channel_ids: ['C1'],
    })
    await expect(create({ ...slack, config: { bot_token: 'x' } })).rejects.toMatchObject({
      details: { fieldErrors: { app_token: [expect.any(String)] } },
    })
    await expect(create({ ...slack, agentId: 'nobody', config })).rejects.toMatchObject({ status: 422 })
  })

  it('hear only of tasks of their own agent', async () => {
    const config = { bot_token: '1' }
    const [own, other] = [
      await create({ type: 'telegram', name: 'a', agentId: 'ada', config }),
      await create({ type: 'telegram', name: 'b', agentId: 'eve', config }),
    ]
    addTask('t', 'ada')
    const subscribe = (...ids: string[]) =>
      dbOf().transaction((tx) => agentChannelService.replaceTaskSubscriptionsTx(tx, 't', ids))
    subscribe(own.id, own.id)
    expect(() => subscribe(other.id)).toThrow(`Channel '${other.id}' not found`)
    expect(agentChannelService.listByTaskId('t')).toMatchObject([{ id: own.id }])
    await api.patch(`/agent-channels/${own.id}`, { body: { agentId: 'eve' } })
    expect(agentChannelService.listByTaskId('t')).toEqual([])
  })
})

function addTask(
  id: string,
  agentId: string,
  more: Partial<typeof jobScheduleTable.$inferInsert> = {},
): void {
  dbOf()
    .insert(jobScheduleTable)
    .values({
      id,
      type: AGENT_TASK_TYPE,
      name: id,
      trigger: { kind: 'interval', ms: 1 },
      jobInputTemplate: { agentId, prompt: 'Look around' },
      catchUpPolicy: { kind: 'skip-missed' },
      ...more,
    })
    .run()
}

it('tasks show their settings and their runs, newest first', async () => {
  addTask('old', 'ada', { createdAt: 1, metadata: writeTaskSessionReuse({}, { enabled: true, revision: 1 }) })
  addTask('new', 'eve', { createdAt: 2 })
  addTask('other', 'ada', { type: 'backup' })
  addTask('damaged', 'ada', { jobInputTemplate: {} })
  expect(await api.get('/agent-tasks', { query: { limit: 1 } })).toMatchObject({
    total: 2,
    items: [{ id: 'new' }],
  })
  expect(await api.get('/agent-tasks/old')).toMatchObject({
    agentId: 'ada',
    timeoutMinutes: 2,
    workspace: { type: 'system' },
    reuseSession: true,
    channelIds: [],
  })
  await expect(api.get('/agent-tasks/other')).rejects.toMatchObject({ message: "Task 'other' not found" })

  const run = { type: AGENT_TASK_TYPE, queue: 'q', scheduleId: 'old', input: {}, scheduledAt: 0 }
  const failure = { code: 'X', message: 'No answer', retryable: false }
  dbOf()
    .insert(jobTable)
    .values([
      { ...run, status: 'completed', startedAt: 1000, finishedAt: 3500, output: 'All is well', createdAt: 1 },
      { ...run, status: 'failed', error: failure, createdAt: 2 },
    ])
    .run()
  expect(await api.get('/agents/ada/tasks/old/logs')).toMatchObject({
    total: 2,
    items: [
      { status: 'failed', error: 'No answer', durationMs: null },
      { status: 'completed', result: 'All is well', durationMs: 2500 },
    ],
  })
  expect(await api.get('/agents/eve/tasks/old/logs')).toEqual({ items: [], total: 0 })
})

it('skills are switched on for each agent by itself', async () => {
  const add = (name: string) =>
    agentGlobalSkillService.insert({
      name,
      folderName: name,
      source: 'local',
      contentHash: '1',
      tags: [name],
    })
  const [write, draw] = [add('write'), add('Draw')]
  expect(() => add('write')).toThrow("Skill 'write' already exists")
  dbOf().transaction((tx) => {
    agentGlobalSkillService.assertSkillsExistTx(tx, [draw.id])
    agentGlobalSkillService.upsertJoinTx(tx, 'ada', draw.id, false)
    agentGlobalSkillService.upsertJoinTx(tx, 'ada', draw.id, true)
    expect(() => agentGlobalSkillService.assertSkillsExistTx(tx, [draw.id, 'gone'])).toThrow(
      "'gone' not found",
    )
  })
  const enabled = async (agentId: string) => {
    const skills: { name: string; isEnabled: boolean }[] = await api.get('/skills', { query: { agentId } })
    return skills.map((skill) => [skill.name, skill.isEnabled])
  }
  expect(await enabled('ada')).toEqual([
    ['Draw', true],
    ['write', false],
  ])
  agentGlobalSkillService.deleteById(draw.id)
  expect(await enabled('ada')).toEqual([['write', false]])
  expect(agentGlobalSkillService.update(write.id, { tags: ['text'] })).toMatchObject({ sourceTags: ['text'] })
})
