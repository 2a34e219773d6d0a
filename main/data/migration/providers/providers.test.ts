import { beforeEach, describe, expect, it } from 'vitest'

import { TINY_PNG } from '@tests/support/oldProfile/tables'
import { testApp } from '@tests/support/testApp'

import { AssistantDataService } from '../../assistant/AssistantDataService'
import { providerLogoFileRefTable, userModelTable, userProviderTable } from '../../db/schema'
import { GroupService } from '../../group/GroupService'
import { McpServerService } from '../../mcp/McpServerService'
import { PinService } from '../../pin/PinService'
import { testMigration, type TestMigration } from '../testMigration'
import { AssistantMigrator } from './AssistantMigrator'
import { McpServerMigrator } from './McpServerMigrator'
import { ProviderModelMigrator } from './ProviderModelMigrator'

let migration: TestMigration

beforeEach(async () => {
  // For the paths of what is shipped.
  const app = await testApp({ services: {} })
  migration = testMigration()
  return () => app.stop()
})

describe('providers', () => {
  const migrate = (providers: unknown[], { settings = {}, pinned = [] as unknown[] } = {}) =>
    migration.run(new ProviderModelMigrator(), {
      reduxState: {
        llm: {
          providers: [{ id: 'zentriai', apiHost: '', models: [{ id: 'm' }] }, ...providers],
          settings,
          pinned,
        },
      },
    })
  const rows = () => migration.db.select().from(userProviderTable).all()

  const OWN = { baseUrl: 'https://proxy.example' }
  it.each<[string, object, object]>([
    [
      'the shipped address in other words',
      { id: 'openai', type: 'openai', apiHost: 'https://api.openai.com/v1/' },
      { presetProviderId: 'openai', endpointConfigs: null, defaultChatEndpoint: null },
    ],
    [
      'an address of their own, which keys must not leave',
      { id: 'deepseek', type: 'openai', apiHost: OWN.baseUrl },
      {
        endpointConfigs: { 'openai-chat-completions': OWN, 'openai-responses': OWN },
        defaultChatEndpoint: null,
      },
    ],
    [
      'an address that speaks as the old program did',
      { id: 'grok', type: 'openai', apiHost: OWN.baseUrl },
      { defaultChatEndpoint: 'openai-chat-completions' },
    ],
    [
      'a service of their own',
      { id: 'home', type: 'anthropic', apiHost: OWN.baseUrl },
      {
        presetProviderId: null,
        endpointConfigs: { 'anthropic-messages': OWN },
        defaultChatEndpoint: 'anthropic-messages',
      },
    ],
    [
      'a service of their own of a type that nobody knows, with a second address',
      { id: 'home', type: 'x', apiHost: 'http://a', anthropicApiHost: 'http://b' },
      {
        endpointConfigs: {
          'openai-chat-completions': { baseUrl: 'http://a' },
          'anthropic-messages': { baseUrl: 'http://b' },
        },
      },
    ],
    [
      'several keys, one of them twice',
      { id: 'home', apiKey: ' one, two,one,' },
      { apiKeys: [expect.objectContaining({ key: 'one' }), expect.objectContaining({ key: 'two' })] },
    ],
    [
      'the credentials of a cloud',
      { id: 'aws-bedrock' },
      { authConfig: { type: 'iam-aws', region: 'eu', accessKeyId: 'a', secretAccessKey: 's' } },
    ],
    [
      'the version that they ask of Azure',
      { id: 'azure-openai', apiVersion: '2024-10-21' },
      { providerSettings: { apiVersion: '2024-10-21' } },
    ],
    [
      'features and settings, without those that can not be',
      {
        id: 'home',
        apiOptions: { isNotSupportArrayContent: true },
        rateLimit: -1,
        notes: 'Mine',
        extra_headers: { a: 'b' },
      },
      { apiFeatures: { arrayContent: false }, providerSettings: { notes: 'Mine', extraHeaders: { a: 'b' } } },
    ],
  ])('keep %s', async (_, provider, row) => {
    await migrate([{ apiHost: '', models: [], ...provider }], {
      settings: { awsBedrock: { region: 'eu', accessKeyId: 'a', secretAccessKey: 's' } },
    })
    expect(rows()).toEqual([expect.objectContaining(row)])
  })

  it('keep a logo of their own', async () => {
    await migration.run(new ProviderModelMigrator(), {
      reduxState: { llm: { providers: [{ id: 'my-own', apiHost: '', models: [] }] } },
      dexieExport: { settings: [{ id: 'picture://my-own', value: `data:image/png;base64,${TINY_PNG}` }] },
    })
    expect(migration.db.select().from(providerLogoFileRefTable).all()).toEqual([
      expect.objectContaining({ sourceId: 'my-own', role: 'logo' }),
    ])
  })

  it('bring their models and what is pinned, and cost nobody else when they are odd', async () => {
    const models = [
      { id: 'gpt-4o', name: 'gpt-4o', group: 'Old', capabilities: [{ type: 'vision' }] },
      {
        id: 'own',
        name: 'My own',
        group: 'Mine',
        capabilities: [
          { type: 'vision', isUserSelected: true },
          { type: 'web_search' },
          { type: 'reasoning', isUserSelected: false },
        ],
        pricing: { input_per_million_tokens: 1, output_per_million_tokens: 2, currencySymbol: '¥' },
      },
      { id: 'own' },
      { id: 'a#b' },
      null,
    ]
    const { skipped } = await migrate(
      [{ id: 'openai', name: 'OpenAI', apiHost: '', models }, 'no provider'],
      {
        pinned: [
          'openai/own',
          { id: 'gpt-4o', provider: 'openai' },
          '{"id":"gone","provider":"openai"}',
          'openai::own',
        ],
      },
    )
    expect(skipped).toEqual(['damaged: ', 'duplicate: own', 'unusable_model: a#b', 'damaged: openai'])
    expect(migration.db.select().from(userModelTable).all()).toEqual([
      expect.objectContaining({ presetModelId: 'gpt-4o', name: null, group: null, capabilities: null }),
      expect.objectContaining({
        presetModelId: null,
        name: 'My own',
        group: 'Mine',
        capabilities: ['image-recognition'],
        pricing: expect.objectContaining({ output: { perMillionTokens: 2, currency: 'CNY' } }),
      }),
    ])
    const pins = new PinService(migration.database).listByEntityType('model')
    expect(pins.map(({ entityId }) => entityId)).toEqual(['openai::own', 'openai::gpt-4o'])
  })
})

it('gives MCP servers new ids and takes of each what still holds', async () => {
  const servers = [
    {
      id: 'old',
      name: 'Files',
      type: 'STDIO',
      command: 'npx',
      args: ['-p', 80],
      env: { PORT: 80, KEY: 'k' },
      isActive: true,
    },
    { id: 'old', type: 'streamable-http', url: 'https://a.example/?key=k', timeout: 'long', tags: ['x'] },
    7,
  ]
  const { skipped } = await migration.run(new McpServerMigrator(), { reduxState: { mcp: { servers } } })
  expect(skipped).toEqual(['damaged: '])
  const { items } = new McpServerService(migration.database).list()
  expect(items).toEqual([
    expect.objectContaining({
      name: 'Files',
      type: 'stdio',
      args: ['-p', '80'],
      env: { PORT: '80', KEY: 'k' },
      isActive: true,
    }),
    expect.objectContaining({
      name: 'a.example',
      baseUrl: 'https://a.example/?key=k',
      type: 'streamableHttp',
      tags: ['x'],
      isActive: false,
    }),
  ])
  expect(migration.ids.get('mcpServer', 'old')).toBe(items[0]!.id)
})

it('brings back assistants with their settings, groups and servers', async () => {
  const { database, ids } = migration
  const server = new McpServerService(database).create({ name: 'Files' })
  ids.set('mcpServer', 'files', server.id)
  const ada = {
    id: 'default',
    name: '',
    emoji: '',
    model: { id: 'gone', provider: 'p' },
    settings: { temperature: 3, topP: 0.5, mcpMode: 'manual', streamOutput: null },
    mcpMode: 'auto',
    mcpServers: [{ id: 'files' }, 'gone'],
    tags: [' ', 5, ' Work ', 'More'],
  }
  const { skipped, warned } = await migration.run(new AssistantMigrator(), {
    reduxState: {
      assistants: {
        assistants: [ada, ['no record'], { id: 'twice', tags: ['Work'] }, { id: 'twice', name: 'Second' }],
        defaultAssistant: { id: 'default', name: 'Ada', settings: { topP: 0.9, maxTokens: 100 } },
        presets: [{ id: '17', name: 'Poet', prompt: 'Rhyme.' }],
      },
    },
  })
  expect(skipped).toEqual(['damaged: '])
  expect(warned).toEqual(['without_model: Ada', 'lost_tags: Ada'])
  const { items } = new AssistantDataService(database).list({ page: 1, limit: 10 })
  expect(items.map(({ name }) => name)).toEqual(['Ada', 'Unnamed Assistant', 'Second', 'Poet'])
  const [group] = new GroupService(database).listByEntityType('assistant')
  expect(items[0]).toMatchObject({
    modelId: null,
    groupId: group!.id,
    mcpServerIds: [server.id],
    settings: { temperature: 1, topP: 0.5, maxTokens: 100, mcpMode: 'auto', streamOutput: true },
  })
  expect(items[1]!.groupId).toBe(group!.id)
  expect(ids.get('assistant', 'twice')).toBe(items[1]!.id)
})
