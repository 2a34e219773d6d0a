import { LEGACY_STATE, type LegacyWord } from '../../../shared/data/legacyNames.ts'
import { OLD, OLD_TIME, SECRET, timeText } from './ids.ts'
import { madeUpTopics, oldFiles, type OldProfileSize, TINY_PNG } from './tables.ts'

const model = { id: 'glm-4', provider: 'zhipu', name: 'GLM 4', group: 'GLM' }

/** By our own words; where each lies in the old state, `LEGACY_STATE` says. Odd records stand last in their lists. */
export const OLD_STATE: Record<LegacyWord, unknown> = {
  assistants: [
    {
      id: OLD.assistant,
      name: 'Travel guide',
      prompt: 'You know every railway.',
      emoji: '🚂',
      description: 'Plans journeys',
      type: 'assistant',
      model,
      settings: { temperature: 0.4, enableTemperature: true, streamOutput: true },
      mcpMode: 'manual',
      mcpServers: [{ id: OLD.mcpServer, name: 'Files' }],
      knowledge_bases: [{ id: OLD.knowledgeBase, name: 'Journeys' }],
      tags: ['Leisure'],
      regularPhrases: [
        { id: 'phrase-1', title: 'Shorter', content: 'Say it in one sentence.', createdAt: OLD_TIME },
        { id: 'phrase-2', title: 'Nothing', content: '' },
      ],
      topics: [
        {
          id: OLD.topic,
          assistantId: OLD.assistant,
          name: 'Night trains',
          createdAt: timeText(),
          updatedAt: timeText(9),
          messages: [],
        },
        {
          id: OLD.oddTopic,
          assistantId: OLD.assistant,
          name: 'Sleeping cars',
          createdAt: timeText(20),
          messages: [],
        },
      ],
    },
    ['a list in place of a record'],
  ],
  defaultAssistant: {
    id: 'default',
    name: 'Default Assistant',
    prompt: '',
    emoji: '⭐',
    type: 'assistant',
    topics: [],
  },
  assistantPresets: [{ id: '17', name: 'Poet', prompt: 'Answer in verse.', emoji: '🪶', group: ['Writing'] }],
  providers: [
    {
      id: 'zhipu',
      type: 'openai',
      name: 'ZhiPu',
      apiKey: `${SECRET}-one,${SECRET}-two`,
      apiHost: 'https://open.bigmodel.cn/api/paas/v4/',
      enabled: true,
      isSystem: true,
      models: [
        { ...model, capabilities: [{ type: 'function_calling', isUserSelected: true }] },
        { id: 'embedding-3', provider: 'zhipu', name: 'Embedding 3', group: 'Embedding' },
        { id: 'strange#model', provider: 'zhipu', name: 'Strange', group: 'GLM' },
      ],
    },
    {
      id: 'my-own',
      type: 'openai',
      name: 'At home',
      apiKey: `${SECRET}-home`,
      apiHost: 'http://192.168.1.2:8080',
      enabled: true,
      isSystem: false,
      extra_headers: { Authorization: `Bearer ${SECRET}` },
      models: [{ id: 'llama', provider: 'my-own', name: 'Llama', group: 'Llama' }],
    },
  ],
  providerSettings: {
    ollama: { keepAliveTime: 5 },
    vertexai: {
      projectId: '',
      location: '',
      serviceAccount: { privateKey: `${SECRET}-vertex`, clientEmail: '' },
    },
    awsBedrock: { region: '', accessKeyId: '', secretAccessKey: '' },
  },
  pinnedModels: ['{"id":"glm-4","provider":"zhipu"}'],
  defaultModel: model,
  quickModel: model,
  translateModel: model,
  topicNamingModel: { id: 'gone', provider: 'nobody', name: 'Gone', group: '' },
  mcpServers: [
    {
      id: OLD.mcpServer,
      name: 'Files',
      type: 'stdio',
      command: 'npx',
      args: ['-y', 'server-filesystem', '/tmp'],
      env: { TOKEN: `${SECRET}-mcp` },
      isActive: false,
      installSource: 'manual',
    },
    { id: 'mcp-odd', type: 'carrier-pigeon', url: 'https://example.com/mcp' },
  ],
  miniAppsShown: [
    {
      id: 'my-app',
      name: 'Timetable',
      url: 'https://example.com/',
      logo: `data:image/png;base64,${TINY_PNG}`,
      type: 'Custom',
      bodered: true,
    },
  ],
  miniAppsHidden: [],
  miniAppsPinned: [],
  knowledgeBases: [
    {
      id: OLD.knowledgeBase,
      name: 'Journeys',
      model: { id: 'embedding-3', provider: 'zhipu', name: 'Embedding 3', group: 'Embedding' },
      created_at: OLD_TIME,
      updated_at: OLD_TIME,
      items: [
        item('item-file', 'file', oldFiles.pdf, 'loader-file'),
        item(OLD.note, 'note', 'Take a blanket.', 'loader-note'),
        item('item-page', 'url', 'https://example.com/trains', 'loader-page'),
        {
          ...item('item-folder', 'directory', '/home/me/trains', 'loader-folder'),
          uniqueIds: ['loader-a', 'loader-b'],
        },
        { id: 'item-odd', type: 'video', content: null },
      ],
    },
  ],
  noteMarks: { stars: ['Packing.md'], open: ['Trains'] },
  notesFolder: '/home/me/notes/',
  shortcuts: [{ key: 'topic_create', shortcut: ['CommandOrControl', 'K'], enabled: true }],
  webSearch: 'tavily',
  webSearchProviders: [
    { id: 'tavily', name: 'Tavily', apiKey: `${SECRET}-tavily`, apiHost: 'https://api.tavily.com' },
    {
      id: 'searxng',
      name: 'SearXNG',
      apiHost: 'http://localhost:8888',
      basicAuthUsername: 'me',
      basicAuthPassword: SECRET,
    },
  ],
  webSearchCompression: { method: 'cutoff', cutoffLimit: 2000 },
  documentServices: [
    { id: 'mineru', name: 'MinerU', apiKey: `${SECRET}-mineru`, apiHost: 'https://mineru.net' },
  ],
  ocrServices: [{ id: 'tesseract', name: 'Tesseract', config: { langs: { eng: true, deu: true } } }],
  openClaw: { selectedModelUniqId: '{"id":"glm-4","provider":"zhipu"}', gatewayPort: 18790 },
  avatar: `data:image/png;base64,${TINY_PNG}`,
  language: 'de-DE',
  theme: 'dark',
  zoom: 1.1,
}

/** Things that only a name tells from others. */
const NAMES: Partial<Record<LegacyWord, string>> = {
  pinnedModels: 'pinned',
  defaultModel: 'defaultModel',
  quickModel: 'quickModel',
  translateModel: 'translateModel',
  topicNamingModel: 'topicNamingModel',
  miniAppsShown: 'enabled',
  miniAppsHidden: 'disabled',
  miniAppsPinned: 'pinned',
  webSearch: 'defaultProvider',
  notesFolder: 'notesPath',
  avatar: 'avatar',
  language: 'language',
  theme: 'theme',
  zoom: 'zoomFactor',
}

/** The slices of the old window's state, before each became a JSON text. */
export function makeWindowState(size: OldProfileSize): Record<string, unknown> {
  const state: Record<string, unknown> = { settings: {} }
  if (size === 'empty') return state
  for (const [i, word] of (Object.keys(OLD_STATE) as LegacyWord[]).entries()) {
    const value = OLD_STATE[word]
    // Where nobody knows the old name, a program that looks for it must not find ours.
    const { slice, path } = LEGACY_STATE[word] ?? { slice: `slice${i}`, path: NAMES[word] ?? `member${i}` }
    put(state, [slice, ...path.split('.')], value)
  }
  state.paintings = {
    siliconflow_paintings: [
      {
        id: 'painting-1',
        prompt: 'A train at night',
        model: 'Kwai-Kolors/Kolors',
        files: [oldFiles.painted],
      },
      { id: 'painting-2', prompt: '', files: [] },
    ],
  }
  const { assistants } = state.assistants as { assistants: [{ topics: unknown[] }] }
  assistants[0].topics.push(...madeUpTopics(size))
  return state
}

function put(record: Record<string, unknown>, [name, ...rest]: string[], value: unknown): void {
  if (rest.length === 0) record[name!] = value
  else put((record[name!] ??= {}) as Record<string, unknown>, rest, value)
}

function item(id: string, type: string, content: unknown, uniqueId: string) {
  const times = { created_at: OLD_TIME, updated_at: OLD_TIME }
  return { id, type, content, uniqueId, uniqueIds: [uniqueId], processingStatus: 'completed', ...times }
}
