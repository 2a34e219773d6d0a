import type {
  BranchMessagesPage,
  DeletedMessages,
  Message,
  MessageData,
  MessagePart,
  MessageStats,
  MessageTree,
} from '@shared/data/message'
import { toFileUrl } from '@shared/data/file'
import type { Topic } from '@shared/data/topic'
import { application } from '@main/core/application'
import { type TestApi, testApi } from '@tests/support/testApi'
import path from 'node:path'
import { beforeEach, describe, expect, it } from 'vitest'

import type { TurnMessages } from './messagePlaces'
import { messageService } from './MessageService'

let api: TestApi
let topic: Topic

beforeEach(async () => {
  api = await testApi()
  topic = await api.post('/topics', { body: { name: 'Weather' } })
})

const text = (content: string): MessageData => ({ parts: [{ type: 'text', text: content }] })

/** Below the active node unless `more` names a parent; by default it becomes the active node. */
const say = (role: string, content: string, more: Record<string, unknown> = {}): Promise<Message> =>
  api.post(`/topics/${topic.id}/messages`, {
    body: { role, data: text(content), status: 'success', ...more },
  })

const readTopic = (): Promise<Topic> => api.get(`/topics/${topic.id}`)
const readTree = (): Promise<MessageTree> => api.get(`/topics/${topic.id}/tree`)
const readPage = (query = {}): Promise<BranchMessagesPage> =>
  api.get(`/topics/${topic.id}/messages`, { query })
const textsOf = (messages: Message[]) =>
  messages.map(({ data }) => data.parts.map((part) => part.type === 'text' && part.text).join())

const refusal = (operation: string, reason: string) => ({
  code: 'INVALID_OPERATION',
  status: 400,
  details: { operation, reason },
})

describe('reading a topic', () => {
  it('shows an answer and its alternative as one reply group, also after a restart', async () => {
    const question = await say('user', 'Will it rain?')
    const answer = await say('assistant', 'No.')
    const other: Message = await api.post(`/messages/${answer.id}/siblings`, { body: text('Yes.') })

    const before = { tree: await readTree(), page: await readPage({ includeSiblings: true }) }
    expect(before.tree.nodes.map((node) => node.id)).toEqual([question.id])
    expect(before.tree.siblingsGroups).toMatchObject([
      { parentId: question.id, nodes: [{ id: answer.id, preview: 'No.' }, { id: other.id }] },
    ])
    expect(before.page.items.map((item) => item.message.id)).toEqual([question.id, other.id])
    expect(before.page.items[1]!.siblingsGroup!.map((message) => message.id)).toEqual([answer.id])

    await api.app.restart()
    expect({ tree: await readTree(), page: await readPage({ includeSiblings: true }) }).toEqual(before)
  })

  it('pages a branch from its end to its beginning, each message once', async () => {
    for (let i = 1; i <= 7; i += 1) await say(i % 2 ? 'user' : 'assistant', String(i))
    const pages: string[][] = []
    let cursor: string | undefined
    do {
      const page = await readPage({ limit: 3, cursor })
      pages.push(textsOf(page.items.map((item) => item.message)))
      cursor = page.nextCursor
    } while (cursor)
    expect(pages).toEqual([['5', '6', '7'], ['2', '3', '4'], ['1']])
  })

  it('reads a long conversation back to its beginning, also when a message is deleted meanwhile', async () => {
    const said: Message[] = []
    for (let i = 1; i <= 45; i += 1) said.push(await say(i % 2 ? 'user' : 'assistant', String(i)))
    const read: Message[] = []
    for await (const message of messageService.readPathBack(said.at(-1)!.id)) {
      if (read.push(message) === 1) messageService.delete(said[4]!.id)
    }
    const expected = said.filter((_, index) => index !== 4).toReversed()
    expect(textsOf(read)).toEqual(textsOf(expected))
  })

  it('follows a message to the newest end below it', async () => {
    const question = await say('user', 'question')
    const first = await say('assistant', 'first', { parentId: question.id })
    await say('assistant', 'second', { parentId: question.id })
    await say('user', 'go on', { parentId: question.id, setAsActive: false })
    const path = (nodeId: string): Promise<Message[]> =>
      api.get(`/topics/${topic.id}/path`, { query: { nodeId } })
    expect(textsOf(await path(question.id))).toEqual(['question', 'go on'])
    expect(textsOf(await path(first.id))).toEqual(['question', 'first'])
  })

  it('shows side branches down to the asked depth and the active path whole', async () => {
    const question = await say('user', 'question')
    const { id: oldId } = await say('assistant', 'old', { parentId: question.id })
    await say('user', 'old 1')
    await say('assistant', 'old 2')
    await say('assistant', 'new', { parentId: question.id })
    await say('user', 'new 1')
    const previews = async (query: { depth?: number; rootId?: string }) => {
      const { nodes }: MessageTree = await api.get(`/topics/${topic.id}/tree`, { query })
      return nodes.map((node) => node.preview)
    }
    const all = ['question', 'old', 'old 1', 'old 2', 'new', 'new 1']
    expect(await previews({ depth: 0 })).toEqual(['question', 'old', 'new', 'new 1'])
    expect(await previews({ depth: 1 })).toEqual(['question', 'old', 'old 1', 'new', 'new 1'])
    expect(await previews({ depth: -1 })).toEqual(all)
    expect(await previews({ rootId: oldId })).toEqual(['old', 'old 1', 'old 2'])
    expect(await previews({ rootId: question.parentId! })).toEqual(all)
  })

  it('shows the whole tree of a long conversation, also of messages that others have written', async () => {
    const { id, topicId } = await say('user', 'first')
    const { $client } = api.app.get('DbService').getDb()
    $client
      .prepare(
        `with recursive n(i) as (select 1 union all select i + 1 from n where i < 1200)
        insert into message (id, topic_id, parent_id, role, data, status, created_at, updated_at)
        select printf('m%04d', i), ?, ?, 'user', json_object('parts', json('[{"type": "text", "text": "more"}]')),
          'success', 1 + i / 700, 1 from n`,
      )
      .run(topicId, id)
    const { nodes } = await readTree()
    expect(new Set(nodes.map((node) => node.id)).size).toBe(1201)
    expect(nodes.at(-1)!.preview).toBe('more')
  })

  it('shows a changed message in the tree at once', async () => {
    const message = await say('user', 'before')
    await readTree()
    await api.patch(`/messages/${message.id}`, { body: { data: text('after') } })
    expect((await readTree()).nodes[0]!.preview).toBe('after')
  })
})

describe('writing', () => {
  it('refuses places where a message cannot be', async () => {
    const { rootId } = await readTree()
    const question = await say('user', 'question')
    const answer = await say('assistant', 'answer')
    const elsewhere: Topic = await api.post('/topics', { body: {} })
    const foreign: Message = await api.post(`/topics/${elsewhere.id}/messages`, {
      body: { role: 'user', data: text('foreign') },
    })
    const wrongTopic = 'Parent message does not belong to this topic'
    const move = (id: string, parentId: string | null) => api.patch(`/messages/${id}`, { body: { parentId } })

    await expect(say('user', 'x', { parentId: foreign.id })).rejects.toMatchObject(
      refusal('create message', wrongTopic),
    )
    await expect(move(answer.id, foreign.id)).rejects.toMatchObject(refusal('move message', wrongTopic))
    await expect(move(question.id, answer.id)).rejects.toMatchObject(
      refusal('move message', 'would create cycle'),
    )
    await expect(move(answer.id, null)).rejects.toMatchObject(
      refusal('move message', 'a message cannot be reparented to the virtual root slot'),
    )
    await expect(move(rootId, answer.id)).rejects.toMatchObject(
      refusal('move message', 'the virtual root cannot be reparented'),
    )
    await expect(move(answer.id, 'nobody')).rejects.toMatchObject({ code: 'NOT_FOUND' })
    expect((await readPage()).items.map((item) => item.message.id)).toEqual([question.id, answer.id])
  })

  it('keeps what a window did not send: turn options and outputs that it never had', async () => {
    const output = { rows: ['x'.repeat(40_000)] }
    const call = { type: 'tool-read', toolCallId: 'call', state: 'output-available', input: {}, output }
    const data = { parts: [call], turnOptions: { fastMode: true } }
    const message = await say('assistant', '', { data })
    const address = { topicId: topic.id, messageId: message.id, toolCallId: 'call' }
    const seen = { ...call, output: { $deferredToolResult: address } }

    const edited: Message = await api.patch(`/messages/${message.id}`, {
      body: { data: { parts: [seen, { type: 'text', text: 'More.' }] } },
    })
    expect(edited.data).toEqual({ ...data, parts: [call, { type: 'text', text: 'More.' }] })
    const copy: Message = await api.post(`/messages/${message.id}/siblings`, { body: { parts: [seen] } })
    expect(copy.data.parts).toEqual([call])
  })

  it('is found by the same text, whether it was written at once or later', async () => {
    const parts: MessagePart[] = [
      { type: 'tool-read', toolCallId: '1', state: 'output-available', input: {}, output: 'hidden' },
      { type: 'data-code', data: { content: 'let answer = 42' } },
      { type: 'reasoning', text: 'Grüße' },
      { type: 'text', text: '🙂'.repeat(150_000) },
    ]
    const answer = await say('assistant', '', { data: { parts } })
    const later = await say('assistant', 'Wait')
    expect(answer.searchableText).toMatch(/^let answer = 42\nGrüße\n(?:🙂)+$/u)
    expect(messageService.update(later.id, { data: { parts } }).searchableText).toBe(answer.searchableText)
  })

  it('writes nothing when nothing changes', async () => {
    const message = await say('user', 'same')
    const changes = api.app.get('DbService').getDb().$client.prepare('select total_changes()').pluck()
    const before = changes.get()
    await api.patch(`/messages/${message.id}`, { body: { data: text('same'), status: 'success' } })
    expect(changes.get()).toBe(before)
  })

  it('names the files of a message where they are now, after the data folder has moved', async () => {
    const fileOf = (url: string, fileEntryId = 'photo') =>
      ({ type: 'file', mediaType: 'image/png', url, providerMetadata: { zentri: { fileEntryId } } }) as const
    const urls = ['file:///old%20place/Data/Files/photo.png', 'file:///home/ada/photo%20album.png']
    const message = await say('user', '', { data: { parts: urls.map((url) => fileOf(url)) } })
    const read = await api.get<Message>(`/messages/${message.id}`)
    expect(read.data.parts).toMatchObject([
      { url: toFileUrl(path.join(application.getPath('feature.files.data'), 'photo.png')) },
      { url: urls[1] },
    ])
  })

  it('keeps the references to existing files in step with the parts', async () => {
    const { $client: client } = api.app.get('DbService').getDb()
    client.exec(`insert into file_entry (id, origin, name, size, created_at, updated_at)
      values ('photo', 'internal', 'photo', 1, 0, 0), ('log', 'internal', 'log', 1, 0, 0)`)
    const refs = client.prepare('select file_entry_id, role from chat_message_file_ref order by 1').raw()
    const file = (fileEntryId: string) => ({
      type: 'file',
      mediaType: 'image/png',
      url: '',
      providerMetadata: { zentri: { fileEntryId } },
    })
    const message = await say('user', '', { data: { parts: [file('photo'), file('photo'), file('gone')] } })
    expect(refs.all()).toEqual([['photo', 'attachment']])

    expect(messageService.addToolOutputFileRef(message.id, 'log')).toBe(true)
    expect(messageService.addToolOutputFileRef(message.id, 'log')).toBe(false)
    expect(messageService.addToolOutputFileRef('nobody', 'log')).toBe(false)
    expect(refs.all()).toEqual([
      ['log', 'tool_output'],
      ['photo', 'attachment'],
    ])
    await api.patch(`/messages/${message.id}`, { body: { data: text('no files') } })
    expect(refs.all()).toEqual([])
  })
})

describe('a turn', () => {
  const placeholder = (modelId: string): TurnMessages['placeholders'][number] => ({
    role: 'assistant',
    data: { parts: [] },
    status: 'pending',
    modelId,
  })

  it('puts all answers to one question into one group, those of a later turn too', async () => {
    const { userMessage, placeholders } = messageService.createUserMessageWithPlaceholders({
      topicId: topic.id,
      userMessage: { mode: 'new', data: text('question') },
      placeholders: [placeholder('a::1')],
    })
    expect(placeholders[0]).toMatchObject({ parentId: userMessage.id, siblingsGroupId: 0 })
    expect((await readTopic()).activeNodeId).toBe(placeholders[0]!.id)

    const again = messageService.createUserMessageWithPlaceholders({
      topicId: topic.id,
      userMessage: { mode: 'existing', id: userMessage.id },
      placeholders: [placeholder('a::1'), placeholder('b::2')],
    })
    const { siblingsGroups } = await readTree()
    expect(siblingsGroups.map((group) => group.nodes.map((node) => node.id))).toEqual([
      [...placeholders, ...again.placeholders].map((answer) => answer.id),
    ])
  })

  it('leads back to the first of several answers that came at once, where the conversation was', async () => {
    const { userMessage } = messageService.createUserMessageWithPlaceholders({
      topicId: topic.id,
      userMessage: { mode: 'new', data: text('question') },
      placeholders: [placeholder('a::1'), placeholder('b::2')],
    })
    const path: Message[] = await api.get(`/topics/${topic.id}/path`, { query: { nodeId: userMessage.id } })
    expect(path.at(-1)!.id).toBe((await readTopic()).activeNodeId)
  })

  it('adds what the runtime measured to the stats of a finished answer', async () => {
    const answer = await say('assistant', '', { status: 'pending' })
    const span = { id: 'tool:1', kind: 'tool-execution', startedAt: 5 }
    const finish = (runtimeStats: MessageStats) => {
      const data = text('done')
      messageService.finalizeAssistantMessage(answer.id, { data, status: 'success', runtimeStats })
      return messageService.getById(answer.id)
    }
    finish({ contextTokens: 10, runtimeTiming: { startedAt: 1, spans: [span] } })
    const { stats, status } = finish({
      runtimeTiming: { startedAt: 2, completedAt: 9, spans: [{ ...span, completedAt: 8 }] },
    })
    expect(status).toBe('success')
    expect(stats).toEqual({
      contextTokens: 10,
      runtimeTiming: { startedAt: 1, completedAt: 9, spans: [{ ...span, completedAt: 8 }] },
    })
  })

  it('takes an approval once; the second answer finds it settled', async () => {
    const call: MessagePart = {
      type: 'tool-run',
      toolCallId: 'call',
      state: 'approval-requested',
      input: { command: 'ls' },
      approval: { id: 'ask' },
    }
    const message = await say('assistant', '', { data: { parts: [call] } })
    const decide = (approved: boolean) =>
      messageService.applyToolApprovalDecisions(message.id, [{ approvalId: 'ask', approved }])
    expect(decide(true)).toMatchObject({ appliedApprovalIds: ['ask'], alreadySettledApprovalIds: [] })
    expect(decide(false)).toMatchObject({ appliedApprovalIds: [], alreadySettledApprovalIds: ['ask'] })
    const { data }: Message = await api.get(`/messages/${message.id}`)
    expect(data.parts).toEqual([
      { ...call, state: 'approval-responded', approval: { id: 'ask', approved: true } },
    ])
    expect(messageService.applyToolApprovalDecisions('nobody', [])).toBeNull()
  })

  it('gives up the answers that a crash left pending', async () => {
    const answer = await say('assistant', '', { status: 'pending' })
    await say('user', 'draft', { status: 'pending' })
    expect(messageService.findPendingAssistantMessageIds()).toEqual([answer.id])
    messageService.markMessagesError([answer.id])
    expect(messageService.getById(answer.id).status).toBe('error')
  })
})

describe('deleting', () => {
  const remove = (id: string, query = {}): Promise<DeletedMessages> =>
    api.delete(`/messages/${id}`, { query })

  it('keeps the children and their reply groups apart when their parent goes', async () => {
    const question = await say('user', 'question')
    const answer = await say('assistant', 'answer')
    const groups = [1, 1, 2, 2, 0]
    const children: Message[] = []
    for (const siblingsGroupId of groups) {
      children.push(await say('user', 'next', { parentId: answer.id, siblingsGroupId }))
    }
    await say('assistant', 'other answer', { parentId: question.id, siblingsGroupId: 2, setAsActive: false })

    expect(await remove(answer.id)).toEqual({
      deletedIds: [answer.id],
      reparentedIds: children.map((child) => child.id),
    })
    const moved = children.map((child) => messageService.getById(child.id))
    expect(moved.map((message) => message.parentId)).toEqual(groups.map(() => question.id))
    expect(moved.map((message) => message.siblingsGroupId)).toEqual([3, 3, 4, 4, 0])
    expect((await readTopic()).activeNodeId).toBe(children.at(-1)!.id)
  })

  it.each([
    { strategy: 'parent', expected: (questionId: string) => questionId },
    { strategy: 'clear', expected: () => null },
  ])('steps back from a deleted branch ($strategy)', async ({ strategy, expected }) => {
    const question = await say('user', 'question')
    const answer = await say('assistant', 'answer')
    const next = await say('user', 'next')
    const result = await remove(answer.id, { cascade: true, activeNodeStrategy: strategy })
    expect(result).toEqual({ deletedIds: [answer.id, next.id], newActiveNodeId: expected(question.id) })
    expect((await readTopic()).activeNodeId).toBe(expected(question.id))
  })

  it('steps over to what is left when the first message goes', async () => {
    const kept = await say('user', 'one way to begin')
    const deleted = await say('user', 'another', { parentId: null })
    expect(await remove(deleted.id)).toMatchObject({ newActiveNodeId: kept.id })
    expect(await remove(kept.id)).toMatchObject({ newActiveNodeId: null })
  })

  it('takes conversations of any length, whole or from a message on', async () => {
    // SQLite itself gives up after 1,000 levels.
    for (let i = 0; i < 1_100; i += 1) messageService.create(topic.id, { role: 'user', data: text('') })
    const { activeNodeId: nodeId } = await readTopic()
    const copy: Topic = await api.post(`/topics/${topic.id}/duplicate`, { body: { nodeId } })
    const first = (await readTree()).nodes[0]!
    expect((await remove(first.id, { cascade: true })).deletedIds).toHaveLength(1_100)
    await api.delete(`/topics/${copy.id}`)
    const { $client } = api.app.get('DbService').getDb()
    expect($client.prepare('select count(*) from message').pluck().get()).toBe(1)
  })

  it('discards a reserved branch only while nobody has written in it', async () => {
    await say('user', 'question')
    const answer = await say('assistant', 'answer')
    const reserve = (): Promise<Message> => api.post(`/messages/${answer.id}/branches`)
    const [empty, used] = [await reserve(), await reserve()]
    await api.patch(`/messages/${used.id}`, { body: { data: text('hello') } })
    await remove(empty.id, { awaitingInputOnly: true })
    await expect(remove(used.id, { awaitingInputOnly: true })).rejects.toMatchObject(
      refusal('delete awaiting-input message', 'the message is no longer an empty user leaf'),
    )
  })

  it('deletes a reply group whole, but not while an answer is being written', async () => {
    const question = await say('user', 'question')
    const answer = await say('assistant', 'answer')
    const next = await say('user', 'next')
    const other: Message = await api.post(`/messages/${answer.id}/siblings`, { body: text('other') })
    const removeGroup = (): Promise<DeletedMessages> => api.delete(`/messages/${answer.id}/reply-group`)
    await expect(removeGroup()).rejects.toMatchObject(
      refusal('delete message group', 'a reply in the group is still generating'),
    )
    messageService.finalizeAssistantMessage(other.id, { data: text('other'), status: 'success' })
    expect(await removeGroup()).toEqual({
      deletedIds: [answer.id, other.id],
      reparentedIds: [next.id],
      newActiveNodeId: question.id,
    })
  })

  it('clears a topic down to its root', async () => {
    const message = await say('user', 'question')
    const clear = () => api.delete<{ deletedIds: string[] }>(`/topics/${topic.id}/messages`)
    expect(await clear()).toEqual({ deletedIds: [message.id] })
    expect((await readTopic()).activeNodeId).toBeNull()
    expect(await clear()).toEqual({ deletedIds: [] })
    expect((await say('user', 'again')).parentId).toBe((await readTree()).rootId)
  })
})
