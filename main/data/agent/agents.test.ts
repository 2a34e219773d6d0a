import type { Agent, AgentSession, AgentWorkspace } from '@shared/data/agent'
import type { EntitySearchResult } from '@shared/data/search'
import { type TestApi, testApi } from '@tests/support/testApi'
import { beforeEach, describe, expect, it } from 'vitest'

import {
  agentKnowledgeBaseTable,
  agentMcpServerTable,
  agentSkillTable,
  agentTable,
  knowledgeBaseTable,
  pinTable,
} from '../db/schema'
import { mcpServerService } from '../mcp/McpServerService'
import { agentGlobalSkillService } from './AgentGlobalSkillService'
import { agentService, type AgentUpdated } from './AgentService'

let api: TestApi
beforeEach(async () => {
  api = await testApi()
})
const dbOf = () => api.app.get('DbService').getDb()

const create = (name: string, more: Partial<Parameters<typeof agentService.createAgentWithId>[1]> = {}) =>
  agentService.createAgentWithId(crypto.randomUUID(), { type: 'claude-code', name, ...more })

const addKnowledgeBase = (name: string) =>
  dbOf().insert(knowledgeBaseTable).values({ name }).returning().get().id
const addSkill = (name: string) =>
  agentGlobalSkillService.insert({ name, folderName: name, source: 'local', contentHash: '1', tags: [] }).id

async function list(query: Record<string, unknown> = {}): Promise<string[]> {
  const { items }: { items: Agent[] } = await api.get('/agents', { query })
  return items.map((agent) => agent.name)
}

it('an agent keeps its servers, knowledge bases and skills', async () => {
  const servers = ['b', 'a', 'c'].map((name) => mcpServerService.create({ name }).id)
  const bases = [addKnowledgeBase('one'), addKnowledgeBase('two')]
  const [write, draw] = [addSkill('write'), addSkill('draw')]
  const { id } = create('', { mcps: servers, knowledgeBaseIds: bases, skillIds: [write] })
  expect(await api.get(`/agents/${id}`)).toMatchObject({
    name: 'New Agent',
    instructions: 'You are a helpful assistant.',
    model: null,
    modelName: null,
    mcps: servers,
    knowledgeBaseIds: bases,
  })

  const heard: AgentUpdated[] = []
  const { dispose } = agentService.onAgentUpdated((update) => heard.push(update))
  const body = {
    mcps: [servers[2], servers[0]],
    skillUpdates: [
      { skillId: write, isEnabled: false },
      { skillId: draw, isEnabled: true },
    ],
  }
  expect(await api.patch(`/agents/${id}`, { body })).toMatchObject({
    mcps: body.mcps,
    knowledgeBaseIds: bases,
  })
  expect(heard).toMatchObject([{ agentId: id, updates: body, agent: { mcps: body.mcps } }])
  const skills: { name: string; isEnabled: boolean }[] = await api.get('/skills', { query: { agentId: id } })
  expect(skills.filter((skill) => skill.isEnabled).map((skill) => skill.name)).toEqual(['draw'])

  // Nothing is left of an agent that can't be made.
  for (const more of [{ knowledgeBaseIds: ['gone'] }, { skillIds: ['gone'] }, { mcps: ['gone'] }]) {
    expect(() => create('half', more)).toThrow('not found')
  }
  expect(await list()).toEqual(['New Agent'])

  dbOf().transaction((tx) => agentService.removeKnowledgeBaseFromAllAgentsTx(tx, bases[0]!))
  agentService.emitAgentUpdatedForIds([id, 'gone'], 'knowledgeBaseIds')
  await api.delete(`/mcp-servers/${servers[2]}`)
  expect(heard.slice(1)).toMatchObject([
    { agentId: id, updates: { knowledgeBaseIds: [bases[1]] } },
    { agentId: id, updates: { mcps: [servers[0]] } },
  ])
  dispose()

  await api.delete(`/agents/${id}`)
  const links = [agentMcpServerTable, agentKnowledgeBaseTable, agentSkillTable]
  expect(links.flatMap((table) => dbOf().select().from(table).all())).toEqual([])
})

it('a configuration changes member by member and never gives its role away', async () => {
  const secret = 'secret-0123456789'
  const env = { API_KEY: secret, MODE: 'fast' }
  const { id } = create('a', { configuration: { avatar: '🤖', max_turns: 5, env_vars: env } })
  const { items }: { items: Agent[] } = await api.get('/agents')
  expect(JSON.stringify(items)).not.toContain(secret)
  expect(dbOf().$client.serialize().includes(secret)).toBe(false)

  const masked = items[0]!.configuration!.env_vars!
  const configuration = {
    max_turns: undefined,
    builtin_role: 'assistant',
    env_vars: { ...masked, MODE: 'slow' },
  }
  await api.patch(`/agents/${id}`, { body: { configuration } })
  expect(await api.get(`/agents/${id}`)).toMatchObject({
    configuration: { avatar: '🤖', env_vars: { API_KEY: secret, MODE: 'slow' } },
  })
  expect(agentService.getAgent(id)!.configuration).not.toHaveProperty('max_turns')
  expect(agentService.getAgent(id)!.configuration).not.toHaveProperty('builtin_role')
  expect(() => create('b', { configuration: { builtin_role: 'assistant' } })).toThrow(
    'configuration.builtin_role is reserved for system agents',
  )
  await expect(api.patch('/agents/gone', { body: {} })).rejects.toMatchObject({ status: 404 })
})

it('keeps a secret whose variable gets another name, and never stores its mask', async () => {
  const [first, second] = ['secret-0123456789', 'secret-9876543210']
  const { id } = create('a', { configuration: { env_vars: { KEY: first, OTHER: second } } })
  const change = (env_vars: Record<string, string>) =>
    api.patch(`/agents/${id}`, { body: { configuration: { env_vars } } })
  await change({ NEW_KEY: 'secr****6789', OTHER: 'secr****3210' })
  const env = { NEW_KEY: first, OTHER: second }
  expect(agentService.getAgent(id)!.configuration!.env_vars).toEqual(env)
  await expect(change({ ...env, MORE: '****' })).rejects.toMatchObject({ status: 422 })
  expect(agentService.getAgent(id)!.configuration!.env_vars).toEqual(env)
})

it('tells of an agent that loses its model', async () => {
  await api.post('/providers', { body: { providerId: 'mine', name: 'Mine' } })
  await api.post('/models', { body: ['a', 'b'].map((modelId) => ({ providerId: 'mine', modelId })) })
  const { id } = create('a', { model: 'mine::a', smallModel: 'mine::b' })
  const heard: AgentUpdated[] = []
  const { dispose } = agentService.onAgentUpdated((update) => heard.push(update))
  await api.delete('/models/mine::a')
  await api.delete('/providers/mine')
  dispose()
  expect(heard.map(({ agentId, agent }) => [agentId, agent.model, agent.smallModel])).toEqual([
    [id, null, 'mine::b'],
    [id, null, undefined],
  ])
})

describe('lists of agents', () => {
  it('begin with the pinned ones, except by the last change', async () => {
    const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((name) => create(name).id)
    for (const entityId of [c, b]) await api.post('/pins', { body: { entityType: 'agent', entityId } })
    expect(await list()).toEqual(['c', 'b', 'a', 'd'])
    expect(await list({ sortBy: 'name' })).toEqual(['c', 'b', 'd', 'a'])
    expect(await list({ limit: 2, offset: 1 })).toEqual(['b', 'a'])
    dbOf().update(agentTable).set({ updatedAt: 1 }).run()
    await api.patch(`/agents/${a}`, { body: { description: 'new' } })
    expect((await list({ sortBy: 'updatedAt' }))[0]).toBe('a')

    await api.patch(`/agents/${d}/order`, { body: { before: a } })
    expect(await list()).toEqual(['c', 'b', 'd', 'a'])
    const moves = [{ id: a, anchor: { position: 'first' } }]
    await api.patch('/agents/order:batch', { body: { moves } })
    expect(await list()).toEqual(['c', 'b', 'a', 'd'])
    await expect(api.patch(`/agents/${a}/order`, { body: { after: 'gone' } })).rejects.toMatchObject({
      details: { resource: 'Agent', id: 'gone' },
    })
  })

  it('are searched like all names, the built-in assistant by the text that describes it', async () => {
    const { id, configuration } = agentService.ensureBuiltinAgent({
      builtinRole: 'assistant',
      type: 'claude-code',
      name: ' Vorelith ',
      configuration: { avatar: '🌟' },
      preferredModelId: 'gone::model',
    })
    expect(configuration).toEqual({ avatar: '🌟', builtin_role: 'assistant' })
    const again = { builtinRole: 'assistant', type: 'claude-code', name: 'other', configuration: {} }
    expect(agentService.ensureBuiltinAgent(again)).toMatchObject({ id, name: 'Vorelith' })
    create('100% ГОТОВ', { description: 'a_b' })
    expect(await list({ search: '% готов' })).toEqual(['100% ГОТОВ'])
    expect(await list({ search: 'a%b' })).toEqual([])
    expect(await list({ search: 'SET it up' })).toEqual(['Vorelith'])
    const { groups }: EntitySearchResult = await api.get('/search/entities', {
      query: { q: 'vore', types: ['agent'] },
    })
    expect(groups[0]!.items).toMatchObject([
      { title: 'Vorelith', subtitle: expect.stringContaining('helps'), emoji: '🌟', target: { agentId: id } },
    ])
  })
})

describe('workspaces', () => {
  const add = (path: string): Promise<AgentWorkspace> => api.post('/agent-workspaces', { body: { path } })
  const paths = async () => {
    const workspaces: AgentWorkspace[] = await api.get('/agent-workspaces')
    return workspaces.map((workspace) => workspace.path)
  }

  it('are the folders of the user, each recorded once', async () => {
    const first = await add(' /projects//notes/../texts// ')
    expect(first).toMatchObject({ path: '/projects/texts', name: 'texts', type: 'user' })
    expect(await add('/projects/texts/')).toEqual(first)
    const root = await add('/')
    expect(root).toMatchObject({ path: '/', name: '/' })
    expect(await paths()).toEqual(['/', '/projects/texts'])
    await api.patch(`/agent-workspaces/${root.id}/order`, { body: { position: 'last' } })
    expect(await paths()).toEqual(['/projects/texts', '/'])
    for (const [path, message] of [
      [' ', 'Workspace path is required'],
      ['work', 'Workspace path must be absolute'],
    ]) {
      await expect(add(path!)).rejects.toMatchObject({ details: { fieldErrors: { path: [message] } } })
    }
  })

  it('that belong to one session are nobody else’s', async () => {
    const { id: agentId } = create('a')
    const body = { agentId, name: '', workspace: { type: 'system' } }
    const { workspace }: AgentSession = await api.post('/agent-sessions', { body })
    expect(await paths()).toEqual([])
    await expect(add(workspace.path)).rejects.toMatchObject({
      code: 'CONFLICT',
      message: `Workspace path '${workspace.path}' already exists`,
    })
    const { id } = workspace
    const own = await add('/own')
    const attempts = [
      api.patch(`/agent-workspaces/${id}`, { body: { name: 'x' } }),
      api.delete(`/agent-workspaces/${id}`),
      api.patch(`/agent-workspaces/${own.id}/order`, { body: { after: id } }),
    ]
    for (const attempt of attempts) {
      await expect(attempt).rejects.toMatchObject({ details: { resource: 'Workspace', id } })
    }
    expect(dbOf().select().from(pinTable).all()).toEqual([])
  })
})
