import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

import { afterEach, beforeEach, expect, it } from 'vitest'

import type { Agent } from '@shared/data/agent'
import type { MessagePart } from '@shared/data/message'

import { application } from '@main/core/application'
import { agentService } from '@main/data/agent/AgentService'
import { agentSessionMessageService } from '@main/data/agent/AgentSessionMessageService'
import { agentSessionService } from '@main/data/agent/AgentSessionService'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { FileManager } from '@main/files/FileManager'
import { JobManager } from '@main/services/jobs/JobManager'
import { PowerService } from '@main/services/power/PowerService'
import { SchedulerService } from '@main/services/scheduler/SchedulerService'
import { askToolServer } from '@tests/support/askToolServer'
import { type TestApp, testApp } from '@tests/support/testApp'

import { createAgent } from '../createAgent'
import type { SessionContext } from '../settings/SessionContext'
import { AgentJobsService } from '../tasks/AgentJobsService'
import { createAssistantServer } from './assistant/assistantServer'
import { isBlockedSourceFile, redactUrlToOrigin } from './assistant/diagnose'
import { createAssistantFileServer } from './assistant/fileServer'
import { isAllowedNavigationPath } from './assistant/productManifest'
import { createBuiltinToolServer } from './builtinTools'
import { parseDurationToMinutes } from './cronTool'

const services = {
  DbService,
  CacheService,
  PreferenceService,
  SchedulerService,
  PowerService,
  JobManager,
  FileManager,
  AgentJobsService,
}
let app: TestApp<typeof services>
let agent: Agent
let context: SessionContext
let workspace: string
beforeEach(async () => {
  app = await testApp({ services })
  agent = await createAgent({ type: 'claude-code', name: 'Ada' })
  workspace = path.join(app.folder, 'workspace')
  mkdirSync(workspace)
  const dataPath = path.join(application.getPath('feature.agents.data'), agent.id)
  context = {
    agent,
    dataPath,
    session: { id: 's', workspace: { type: 'system', path: workspace } },
    knowledgeBaseIds: [],
  } as never
})
afterEach(() => app.stop())

it('turns documents of the workspace into files that an agent can read', async () => {
  const ask = await askToolServer(createBuiltinToolServer(context))
  writeFileSync(path.join(workspace, 'a.html'), '<h1>Tides</h1><p>They come and go.</p>')
  const { path: file, chars } = JSON.parse(await ask('to_markdown', { path: 'a.html' })) as {
    path: string
    chars: number
  }
  expect(readFileSync(file, 'utf8')).toContain('# Tides')
  expect(chars).toBe(readFileSync(file, 'utf8').length)

  utimesSync(file, 0, 0)
  writeFileSync(path.join(workspace, 'blank.txt'), ' \n')
  symlinkSync('/etc/hostname', path.join(workspace, 'out.txt'))
  expect(await ask('to_markdown', { path: 'blank.txt' })).toContain('produced no text')
  expect(await ask('to_markdown', { path: 'out.txt' })).toContain('outside the workspace')
  expect(await ask('to_markdown', { path: '.' })).toContain('Not a regular file')
  await ask('to_markdown', { path: 'a.html' })
  expect(existsSync(file)).toBe(false)
  expect(readdirSync(path.dirname(file))).toHaveLength(1)
})

it('lets an agent change what is its own matter', async () => {
  const ask = await askToolServer(createBuiltinToolServer(context))
  expect(await ask('config', { action: 'rename', name: ' Eve ' })).toBe('Agent renamed to "Eve".')
  await ask('config', { action: 'complete_bootstrap' })
  expect(agentService.getAgent(agent.id)).toMatchObject({
    name: 'Eve',
    configuration: { bootstrap_completed: true },
  })
  expect(await ask('config', { action: 'delete_agent' })).toContain('Invalid arguments')
  expect(await ask('report_artifacts', { artifacts: [{ path: 'a.txt' }] })).toBe('Recorded 1 artifact(s).')
})

it('plans the work of an agent, and never more of it than was said', async () => {
  const ask = await askToolServer(createBuiltinToolServer(context))
  const add = (times: object) =>
    ask('cron', { action: 'add', name: 'Look', message: 'Look outside', ...times })
  expect(await add({ every: '1h30m' })).toContain('"ms": 5400000')
  const { id, prompt } = (
    JSON.parse(await ask('cron', { action: 'list' })) as { id: string; prompt: string }[]
  )[0]!
  expect(prompt).toBe('Look outside')
  expect(await ask('cron', { action: 'remove', id })).toBe(`Job "${id}" removed.`)
  expect(await ask('cron', { action: 'list' })).toBe('No scheduled jobs.')

  expect(await add({})).toContain('is required')
  expect(await add({ at: '2020-01-31T09:00' })).toContain('has passed')
  expect(await add({ every: '1h', cron: '* * * * *' })).toContain('Use only one')
  expect(['90', '2 h', '1H 5M'].map(parseDurationToMinutes)).toEqual([90, 120, 65])
  for (const text of ['1.5h', '30s', '2d', '1 month', '0h', 'h']) {
    expect(() => parseDurationToMinutes(text), text).toThrow('Invalid duration')
  }
})

it('links only to pages of the application', async () => {
  const ask = await askToolServer(createAssistantServer(context))
  const go = (to: string, query?: object) => ask('navigate', { path: to, query })
  expect(await go('settings/provider', { id: 'a b', n: 3 })).toBe(
    'Navigate link created: /settings/provider?id=a+b',
  )
  for (const blocked of ['/settings/', '/settings/provider?x=1', '/app/../settings', '/app/file-preview']) {
    expect(await go(blocked), blocked).toContain('Blocked navigation')
  }
  const routes = ['/app/agents/$agentId', '/app/notes/$']
  const allowed = (to: string) => isAllowedNavigationPath(to, routes)
  expect(['/app/agents/1', '/app/notes/a/b'].filter(allowed)).toHaveLength(2)
  expect(['/app/agents', '/app/agents/1/2', '/app/notes'].filter(allowed)).toEqual([])
})

it('changes the settings that it may, and shows no secrets', async () => {
  const ask = await askToolServer(createAssistantServer(context))
  await ask('apply_setting', { setting: 'theme_mode', value: 'dark' })
  expect(application.get('PreferenceService').get('ui.theme_mode')).toBe('dark')
  expect(await ask('apply_setting', { setting: 'zoom', value: '9' })).toContain(
    "not valid for setting 'zoom'",
  )

  const read = (file: string) => ask('diagnose', { action: 'read_source', file_path: file, lines: 1 })
  expect(await read('package.json')).toContain('=== package.json (first 1 of')
  expect(await read('../')).toContain('Access denied')
  expect(await read('/etc/hostname')).toContain('Access denied')
  expect(['.env.local', 'a.PEM', 'id_rsa', '.env.example'].map(isBlockedSourceFile)).toEqual([
    true,
    true,
    true,
    false,
  ])
  expect(
    ['https://me:secret@host:8443/v1?key=x', 'me:secret@host/v1', '//host:80', ''].map(redactUrlToOrigin),
  ).toEqual(['https://host:8443', 'host', 'host', 'configured'])
})

it('saves what the person attached, but never over a file', async () => {
  const { id: fileEntryId } = await app.get('FileManager').createInternalEntry({
    source: 'bytes',
    data: Buffer.from('Tides'),
    name: 'a',
    ext: 'txt',
    cleanupPolicy: 'manual',
  })
  const { id: sessionId } = agentSessionService.create({
    agentId: agent.id,
    name: '',
    workspace: { type: 'system' },
  })
  const file = { type: 'file', url: 'file:///a', filename: 'a.txt', mediaType: 'text/plain' }
  const part = { ...file, providerMetadata: { zentri: { fileEntryId } } } as MessagePart
  agentSessionMessageService.saveMessage({ sessionId, message: { role: 'user', data: { parts: [part] } } })
  const session = { id: sessionId, workspace: { path: workspace } }
  const ask = await askToolServer(createAssistantFileServer({ ...context, session } as never))

  const filename = `file-${fileEntryId.slice(-12)}`
  const save = (output_path: string) => ask('save_attachment', { filename, output_path })
  expect(await ask('read_file', { filename, offset: 0, limit: 0 })).toBe('Tides')
  expect(await save('a.txt')).toBe('{"path":"a.txt"}')
  writeFileSync(path.join(workspace, 'a.txt'), 'Mine')
  expect(await save('a.txt')).toContain('Failed')
  expect(readdirSync(workspace)).toEqual(['a.txt'])
  expect(readFileSync(path.join(workspace, 'a.txt'), 'utf8')).toBe('Mine')
})

it('throws away nothing but what lies in the workspace', async () => {
  const ask = await askToolServer(createAssistantFileServer(context))
  writeFileSync(path.join(app.folder, 'theirs'), '')
  symlinkSync(path.join(workspace, 'mine'), path.join(workspace, 'link'))
  writeFileSync(path.join(workspace, 'mine'), '')
  for (const target of ['.', '..', '../theirs', 'link', 'nothing']) {
    expect(await ask('move_to_trash', { path: target }), target).toBe('Failed: Tool execution failed')
  }
  expect(readdirSync(workspace)).toEqual(['link', 'mine'])
  for (const target of ['../x', 'C:x', '/x', 'a?']) {
    const answer = await ask('save_attachment', { filename: 'x', output_path: target })
    expect(answer, target).toContain('Invalid arguments')
  }
})
