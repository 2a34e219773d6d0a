import type { AgentSession, AgentSessionMessage, AgentWorkspace } from '@shared/data/agent'
import { AGENT_TASK_TYPE } from '@shared/data/agentTask'
import type { CursorPage } from '@shared/data/api/define'
import type { MessageData, MessagePart } from '@shared/data/message'
import type { ContentSearchResult } from '@shared/data/search'
import { type TestApi, testApi } from '@tests/support/testApi'
import { sql } from 'drizzle-orm'
import { beforeEach, describe, expect, it, vi } from 'vitest'

import {
  agentChannelTable,
  agentSessionMessageFileRefTable,
  agentSessionMessageTable,
  agentWorkspaceTable,
  fileEntryTable,
  jobScheduleTable,
  pinTable,
} from '../db/schema'
import { Upkeep } from '../db/upkeep'
import { agentService } from './AgentService'
import { agentSessionMessageService } from './AgentSessionMessageService'
import { agentSessionService } from './AgentSessionService'

let api: TestApi
let agentId: string
beforeEach(async () => {
  api = await testApi()
  agentId = addAgent('Ada')
})
const dbOf = () => api.app.get('DbService').getDb()

const addAgent = (name: string) =>
  agentService.createAgentWithId(crypto.randomUUID(), { type: 'claude-code', name }).id
const open = (name: string, more: object = {}): Promise<AgentSession> =>
  api.post('/agent-sessions', { body: { agentId, name, workspace: { type: 'system' }, ...more } })
const read = (id: string): Promise<AgentSession> => api.get(`/agent-sessions/${id}`)
const addWorkspace = (path: string): Promise<AgentWorkspace> =>
  api.post('/agent-workspaces', { body: { path } })
const pin = (entityId: string) => api.post('/pins', { body: { entityType: 'session', entityId } })

const text = (content: string): MessageData => ({ parts: [{ type: 'text', text: content }] })
const say = (sessionId: string, content: string): Promise<AgentSessionMessage[]> =>
  api.post(`/agent-sessions/${sessionId}/messages`, {
    body: { messages: [{ role: 'user', data: text(content) }] },
  })

/** Page by page to the end. */
async function readAll(path: string, query: object): Promise<{ id: string }[][]> {
  const pages: { id: string }[][] = []
  let cursor: string | undefined
  do {
    const page: CursorPage<{ id: string }> = await api.get(path, { query: { ...query, cursor } })
    pages.push(page.items)
    cursor = page.nextCursor
  } while (cursor)
  return pages
}
const namesOf = (pages: { id: string }[][]) =>
  pages.map((page) => page.map((session) => (session as AgentSession).name))

describe('sessions', () => {
  it('are listed page by page, the pinned ones first', async () => {
    const eve = addAgent('Eve')
    const [e, d] = [await open('e'), await open('d', { agentId: eve })]
    for (const name of ['a', 'b', 'c']) await pin((await open(name)).id)
    const pages = async (query: object) => namesOf(await readAll('/agent-sessions', query))
    expect(await pages({ limit: 2 })).toEqual([['a', 'b'], ['c', 'd'], ['e']])
    expect(await pages({ limit: 3 })).toEqual([
      ['a', 'b', 'c'],
      ['d', 'e'],
    ])
    expect(await pages({ limit: 2, agentId })).toEqual([
      ['a', 'b'],
      ['c', 'e'],
    ])
    expect(await pages({ agentId: eve })).toEqual([['d']])

    await api.patch(`/agent-sessions/${d.id}/order`, { body: { after: e.id } })
    expect(await pages({})).toEqual([['a', 'b', 'c', 'e', 'd']])
    const moves = [{ id: d.id, anchor: { position: 'first' } }]
    await api.patch('/agent-sessions/order:batch', { body: { moves } })
    expect(await pages({})).toEqual([['a', 'b', 'c', 'd', 'e']])
  })

  it('tell which one was used last', async () => {
    expect(await api.get('/agent-sessions/latest')).toEqual({ session: null })
    vi.useFakeTimers({ now: 1000, toFake: ['Date'] })
    const [a, b] = [await open('a'), await open('b')]
    vi.setSystemTime(2000)
    await say(a.id, 'Hello')
    expect(await api.get('/agent-sessions/latest')).toEqual({ session: await read(a.id) })
    vi.setSystemTime(3000)
    await api.patch(`/agent-sessions/${b.id}`, { body: { name: 'c' } })
    expect(await api.get('/agent-sessions/latest')).toMatchObject({ session: { name: 'c' } })
    vi.useRealTimers()
  })

  it('keep their own folder when the data folder is another one, even from another computer', async () => {
    const { id, workspace } = await open('')
    const day = workspace.path.split('/').at(-2)
    const earlier = `C:\\Users\\ada\\Data\\Workspaces\\${day}\\${id}`
    dbOf().update(agentWorkspaceTable).set({ path: earlier }).run()
    expect((await read(id)).workspace.path).toBe(workspace.path)
  })

  it('change their workspace only before the first message', async () => {
    const [notes, texts] = [await addWorkspace('/notes'), await addWorkspace('/texts')]
    const { id, workspace } = await open('')
    expect(workspace.path).toMatch(new RegExp(`/Workspaces/\\d{4}-\\d\\d-\\d\\d/${id}$`))
    const move = (body: object): Promise<AgentSession> => api.put(`/agent-sessions/${id}/workspace`, { body })
    const stored = () =>
      dbOf().select({ path: agentWorkspaceTable.path }).from(agentWorkspaceTable).all().length

    expect(await move({ type: 'user', workspaceId: notes.id })).toMatchObject({ workspace: notes })
    expect(stored()).toBe(2)
    expect((await move({ type: 'system' })).workspace.path).toBe(workspace.path)
    expect(stored()).toBe(3)
    await move({ type: 'user', workspaceId: texts.id })
    await say(id, 'Hello')
    await expect(move({ type: 'user', workspaceId: texts.id })).rejects.toMatchObject({
      code: 'INVALID_OPERATION',
      details: { reason: 'workspace cannot be changed after messages are sent' },
    })

    const { workspaceId: own } = await open('')
    await expect(open('', { workspace: { type: 'user', workspaceId: own } })).rejects.toMatchObject({
      details: { operation: 'create session', reason: 'workspace source must reference a user workspace' },
    })
    const { id: other } = await open('', { workspace: { type: 'user', workspaceId: texts.id } })
    const { deletedIds }: { deletedIds: string[] } = await api.delete(`/agent-workspaces/${texts.id}`)
    expect(new Set(deletedIds)).toEqual(new Set([id, other]))
  })

  it('know whether a person named them', async () => {
    const { id } = await open('')
    const rename = (body: object): Promise<AgentSession> => api.patch(`/agent-sessions/${id}`, { body })
    expect(await rename({ name: 'a', isNameManuallyEdited: false })).toMatchObject({
      isNameManuallyEdited: false,
    })
    expect(await rename({ name: 'b' })).toMatchObject({ name: 'b', isNameManuallyEdited: true })
    await expect(rename({ agentId: 'gone' })).rejects.toMatchObject({ details: { resource: 'Agent' } })
    await expect(rename({ name: 1 })).rejects.toMatchObject({ status: 422, message: 'Validation failed' })
  })

  it('are shared by the runs of one task until they go to another agent', async () => {
    const task = {
      type: AGENT_TASK_TYPE,
      jobInputTemplate: {},
      catchUpPolicy: { kind: 'skip-missed' },
    } as const
    const trigger = { kind: 'interval', ms: 1 } as const
    for (const id of ['t1', 't2'])
      dbOf()
        .insert(jobScheduleTable)
        .values({ ...task, id, name: id, trigger })
        .run()
    const [a, b] = [await open('a'), await open('b')]
    const bind = (sessionId: string, taskScheduleId: string, expectedAgentId = agentId) =>
      dbOf().transaction((tx) =>
        agentSessionService.bindTaskScheduleTx(tx, { sessionId, taskScheduleId, expectedAgentId }),
      )
    expect([bind(a.id, 't1', 'other'), bind(a.id, 't1'), bind(a.id, 't2'), bind(b.id, 't1')]).toEqual([
      false,
      true,
      false,
      false,
    ])
    expect(agentSessionService.getByTaskScheduleId('t1')).toMatchObject({ id: a.id })
    await api.patch(`/agent-sessions/${a.id}`, { body: { agentId: addAgent('Eve') } })
    expect(agentSessionService.getByTaskScheduleId('t1')).toBeNull()
    expect(dbOf().transaction((tx) => agentSessionService.clearTaskScheduleTx(tx, 't1'))).toBe(false)
  })
})

describe('deleting', () => {
  it('an agent with its sessions leaves nothing behind and names them', async () => {
    const deleted: string[][] = []
    const { dispose } = agentSessionService.onDidDelete((ids) => deleted.push(ids))
    const notes = await addWorkspace('/notes')
    const sessions = [
      await open('a'),
      await open('b', { workspace: { type: 'user', workspaceId: notes.id } }),
    ]
    const ids = sessions.map((session) => session.id)
    for (const id of ids) {
      await pin(id)
      await say(id, 'word')
    }
    const channel = { type: 'slack', name: '', workspace: { type: 'system' }, config: {} } as const
    dbOf()
      .insert(agentChannelTable)
      .values({ ...channel, agentId, sessionId: ids[0] })
      .run()

    const query = { deleteSessions: true }
    const result: { deletedSessionIds: string[] } = await api.delete(`/agents/${agentId}`, { query })
    expect(new Set(result.deletedSessionIds)).toEqual(new Set(ids))
    expect(deleted).toEqual([result.deletedSessionIds])
    dispose()
    expect(await api.delete(`/agents/${agentId}`)).toEqual({ deleted: false, deletedSessionIds: [] })
    expect(dbOf().select().from(pinTable).all()).toEqual([])
    expect(dbOf().select().from(agentSessionMessageTable).all()).toEqual([])
    expect(dbOf().select().from(agentWorkspaceTable).all()).toMatchObject([{ path: '/notes' }])
    expect(dbOf().select().from(agentChannelTable).all()).toMatchObject([{ agentId: null, sessionId: null }])
    expect(dbOf().$client.pragma('foreign_key_check')).toEqual([])
  })

  it('an agent alone leaves its sessions to be read', async () => {
    const { id } = await open('a')
    await say(id, 'word')
    await api.delete(`/agents/${agentId}`)
    expect(await read(id)).toMatchObject({ agentId: null, name: 'a' })
    expect(await api.get('/search/entities', { query: { q: 'A', types: ['session'] } })).toMatchObject({
      groups: [{ items: [{ id, target: { sessionId: id } }] }],
    })
    const query = { ids: [id, id, 'gone'] }
    expect(await api.delete('/agent-sessions', { query })).toEqual({ deletedIds: [id] })
    await expect(api.delete(`/agent-sessions/${id}`)).rejects.toMatchObject({ status: 404 })
  })
})

describe('the messages of a session', () => {
  const messagesOf = (sessionId: string) => `/agent-sessions/${sessionId}/messages`

  it('come newest first, each once, also when they were saved together', async () => {
    const { id: sessionId } = await open('')
    const texts = ['1', '2', '3', '4', '5']
    const messages = texts.map((content) => ({ role: 'user', data: text(content) }))
    const saved: AgentSessionMessage[] = await api.post(messagesOf(sessionId), { body: { messages } })
    const newestFirst = saved.map((message) => message.id).reverse()
    const ids = async (query: object) =>
      (await readAll(messagesOf(sessionId), query)).map((page) => page.map((message) => message.id))
    expect(await ids({ limit: 2 })).toEqual([
      newestFirst.slice(0, 2),
      newestFirst.slice(2, 4),
      newestFirst.slice(4),
    ])
    expect(await ids({ messageId: newestFirst[2], limit: 2 })).toEqual([
      newestFirst.slice(2, 4),
      newestFirst.slice(4),
    ])
    expect(await ids({ messageId: 'gone' })).toEqual([newestFirst])
    await expect(ids({ limit: 500 })).rejects.toMatchObject({ status: 422 })
    await expect(say('gone', '')).rejects.toMatchObject({ details: { resource: 'Session', id: 'gone' } })
  })

  it('stay in the order in which they were said when the clock is set back', async () => {
    vi.useFakeTimers({ now: 9000, toFake: ['Date'] })
    const { id: sessionId } = await open('')
    const [first] = await say(sessionId, 'before')
    vi.setSystemTime(1000)
    const [second] = await say(sessionId, 'after')
    const [third] = await say(sessionId, 'at last')
    expect(await readAll(messagesOf(sessionId), {})).toMatchObject([[third, second, first]])
    vi.useRealTimers()
  })

  it('are found by what the finished answer says', async () => {
    const { id: sessionId } = await open('Work')
    const { id } = agentSessionMessageService.saveMessage({
      sessionId,
      runtimeResumeToken: 'token',
      message: { role: 'assistant', status: 'pending', data: { parts: [] }, modelId: 'p::m' },
    })
    expect(agentSessionMessageService.findPendingAssistantMessages()).toEqual([{ id, sessionId }])
    const timing = { startedAt: 1, spans: [] }
    const answer = agentSessionMessageService.saveMessage({
      sessionId,
      runtimeStats: { runtimeTiming: timing },
      message: { id, role: 'assistant', data: text('Привет!') },
    })
    expect(answer).toMatchObject({
      status: 'success',
      modelId: 'p::m',
      searchableText: 'Привет!',
      runtimeResumeToken: 'token',
      stats: { runtimeTiming: timing },
    })
    const { groups }: ContentSearchResult = await api.get('/search/messages', {
      query: { q: 'ПРИВЕТ', sources: ['session-message'] },
    })
    expect(groups[0]!.items).toMatchObject([{ messageId: id, sessionName: 'Work', agentName: 'Ada' }])
    expect((await agentSessionMessageService.search({ q: 'привет', sessionId })).items).toHaveLength(1)
    expect(agentSessionMessageService.getLastRuntimeResumeToken(sessionId)).toBe('token')
  })

  it('leave the index between the writes when their session is deleted', async () => {
    const [gone, kept] = [await open('gone'), await open('kept')]
    await say(gone.id, 'a word')
    await api.delete(`/agent-sessions/${gone.id}`)
    // The index still holds the deleted text, so the new one must not get its place.
    await say(kept.id, 'another word')
    const find = async () => (await agentSessionMessageService.search({ q: 'word' })).items
    const indexed = () =>
      dbOf().$client.prepare('SELECT COUNT(*) FROM agent_session_message_fts_docsize').pluck().get()
    expect([indexed(), await find()]).toEqual([2, [expect.objectContaining({ sessionId: kept.id })]])
    await new Upkeep(dbOf()).run()
    expect([indexed(), await find()]).toEqual([1, [expect.objectContaining({ sessionId: kept.id })]])
    dbOf().run(sql`INSERT INTO agent_session_message_fts(agent_session_message_fts, rank)
      VALUES ('integrity-check', 1)`)
  })

  it('keep their files and the outputs that a window never had', async () => {
    const entry = { origin: 'internal', name: 'a', size: 1 } as const
    const { id: fileEntryId } = dbOf().insert(fileEntryTable).values(entry).returning().get()
    const { id: sessionId } = await open('')
    const output = { rows: ['x'.repeat(40_000)] }
    const file: MessagePart = {
      type: 'file',
      mediaType: 'text/plain',
      url: 'file:///a',
      providerMetadata: { zentri: { fileEntryId } },
    }
    const call = {
      type: 'tool-read',
      toolCallId: 'c',
      state: 'output-available',
      input: {},
      output,
    } as MessagePart
    const { id } = agentSessionMessageService.saveMessage({
      sessionId,
      message: { role: 'assistant', data: { parts: [file, call] } },
    })
    const refs = () => dbOf().select().from(agentSessionMessageFileRefTable).all()
    expect(refs()).toMatchObject([{ sourceId: id, fileEntryId, role: 'attachment' }])

    const { items }: CursorPage<AgentSessionMessage> = await api.get(messagesOf(sessionId), {
      query: { deferToolOutputs: true },
    })
    expect(JSON.stringify(items).length).toBeLessThan(2000)
    const parts = [{ type: 'text', text: 'edited' }, items[0]!.data.parts[1]]
    expect(await api.patch(`${messagesOf(sessionId)}/${id}`, { body: { data: { parts } } })).toMatchObject({
      searchableText: 'edited',
      data: { parts: [{}, { output }] },
    })
    expect(refs()).toEqual([])
    await api.delete(`${messagesOf(sessionId)}/${id}`)
    await expect(api.get(`${messagesOf(sessionId)}/${id}`)).rejects.toMatchObject({ status: 404 })
  })

  it('take an answer to a question of their tools once', async () => {
    const { id: sessionId } = await open('')
    const approval = { id: 'a1' }
    const call = { type: 'tool-run', toolCallId: 'c', state: 'approval-requested', input: { n: 1 }, approval }
    const { id } = agentSessionMessageService.saveMessage({
      sessionId,
      message: { role: 'assistant', data: { parts: [call as MessagePart] } },
    })
    const decide = (approvalId: string, messageId = id) =>
      agentSessionMessageService.applyToolApprovalDecision(sessionId, messageId, {
        approvalId,
        approved: true,
        updatedInput: { n: 2 },
      })
    expect([decide('other'), decide('a1', 'gone'), decide('a1'), decide('a1')]).toEqual([
      false,
      false,
      true,
      false,
    ])
    expect(agentSessionMessageService.getSessionMessage(sessionId, id).data.parts).toMatchObject([
      { state: 'approval-responded', input: { n: 2 }, approval: { id: 'a1', approved: true } },
    ])
  })
})
