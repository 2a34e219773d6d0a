import type { CreateMessage } from '@shared/data/message'
import { mainProcess } from '@renderer/services/testing'

import { beforeEach, describe, expect, it } from 'vitest'

import '@renderer/components/kit/testing'

import { importService } from './importConversations'

const said = (role: string, text: string) => ({ author: { role }, content: { parts: [text] } })

const created: Record<string, unknown>[] = []
let active: unknown
const names: unknown[] = []

beforeEach(() => {
  created.length = 0
  active = undefined
  names.length = 0
  const keep = ({ body }: { body?: unknown }) => {
    const assistant = { id: 'assistant', ...(body as { name: string }) }
    names.push(assistant.name)
    return assistant
  }
  mainProcess.serve('GET', '/assistants', () => ({ items: [] }))
  mainProcess.serve('POST', '/assistants', keep)
  mainProcess.serve('PATCH', '/assistants/assistant', keep)
  mainProcess.serve('POST', '/topics', ({ body }) => ({ id: 'topic', ...(body as object) }))
  mainProcess.serve('POST', '/topics/topic/messages', ({ body }) => {
    const { parentId, siblingsGroupId, role, data } = body as Record<string, unknown>
    const { parts } = data as { parts: unknown[] }
    created.push({ parentId, group: siblingsGroupId, role, parts })
    return { id: `m${created.length}` }
  })
  mainProcess.serve('PUT', '/topics/topic/active-node', ({ body }) => {
    active = (body as { nodeId: string }).nodeId
  })
})

it('brings the newest conversation to the top, and each answer with its model', async () => {
  const topics: unknown[] = []
  const models: unknown[] = []
  mainProcess.serve('POST', '/topics', ({ body }) => {
    topics.push((body as { name: string }).name)
    return { id: 'topic' }
  })
  mainProcess.serve('POST', '/topics/topic/messages', ({ body }) => {
    models.push((body as CreateMessage).messageSnapshot?.model?.name)
    return { id: 'm' }
  })
  const conversation = (title: string, time: number, model_slug?: string) => ({
    title,
    create_time: 1,
    update_time: time,
    mapping: { a: { parent: null, message: { ...said('assistant', 'Hello'), metadata: { model_slug } } } },
  })
  const exported = [conversation('New', 3, 'gpt-4o'), conversation('Old', 1, 'o3'), conversation('Odd', 2)]
  await importService.importConversations(JSON.stringify(exported))
  expect(topics).toEqual(['Old', 'Odd', 'New'])
  expect(models).toEqual(['o3', undefined, 'gpt-4o'])
})

it('names its assistant as incomplete until everything is there', async () => {
  const exported = JSON.stringify([{ name: 'Sum', chat_messages: [{ sender: 'human', text: 'Hello' }] }])
  await importService.importConversations(exported)
  expect(names.splice(0)).toEqual(['Claude import (incomplete)', 'Claude import'])
  mainProcess.serve('POST', '/topics', () => {
    throw new Error('The disk is full')
  })
  expect(await importService.importConversations(exported)).toMatchObject({ success: false })
  expect(names).toEqual(['Claude import (incomplete)'])
})

it('goes on where an earlier import was cut short', async () => {
  const chat = (name: string, ...said: string[]) => ({
    name,
    chat_messages: said.map((text, at) => ({ uuid: text, sender: at % 2 ? 'assistant' : 'human', text })),
  })
  const exported = [chat('Sum', '1+1?', '2'), chat('Sum', '2+2?', '4')]
  const name = 'Claude import (incomplete)'
  mainProcess.serve('GET', '/assistants', () => ({ items: [{ id: 'assistant', name }] }))
  mainProcess.serve('GET', '/topics', () => ({
    items: [
      { id: 'whole', assistantId: 'assistant', name: 'Sum' },
      { id: 'foreign', assistantId: 'other', name: 'Sum' },
    ],
  }))
  const stored = ['1+1?', '2'].map((said) => ({ message: { data: { parts: text(said) } } }))
  mainProcess.serve('GET', '/topics/whole/messages', () => ({ items: stored }))
  const result = await importService.importConversations(JSON.stringify(exported))
  expect(result).toMatchObject({ success: true, topicsCount: 2, messagesCount: 4 })
  expect(created.map(({ parts }) => parts)).toEqual([text('2+2?'), text('4')])
})

const text = (content: string) => [{ type: 'text', text: content }]

describe('conversations of ChatGPT', () => {
  it('keep an edited question with both of its branches, and stand where they stood', async () => {
    const progress: number[] = []
    const export_ = {
      title: 'Trip',
      create_time: 1,
      current_node: 'hidden',
      // Children may come before their parents, and what isn't shown lies between messages.
      mapping: {
        answer: { parent: 'tool', message: said('assistant', 'Go by train \uE200cite\uE202turn0\uE201') },
        root: { parent: null, message: null },
        first: { parent: 'root', message: said('user', 'How to Rome?') },
        edited: { parent: 'root', message: said('user', 'How to Riga?') },
        tool: { parent: 'first', message: said('tool', 'searching') },
        other: { parent: 'edited', message: said('assistant', 'By ship') },
        hidden: { parent: 'answer', message: said('assistant', ' ') },
      },
    }
    const result = await importService.importConversations(JSON.stringify(export_), undefined, (percent) =>
      progress.push(percent),
    )
    expect(result).toMatchObject({ success: true, topicsCount: 1, messagesCount: 4 })
    expect(created).toEqual([
      { parentId: null, group: 1, role: 'user', parts: text('How to Rome?') },
      { parentId: null, group: 1, role: 'user', parts: text('How to Riga?') },
      { parentId: 'm2', role: 'assistant', parts: text('By ship') },
      { parentId: 'm1', role: 'assistant', parts: text('Go by train') },
    ])
    expect(active).toBe('m4')
    expect(progress).toEqual(progress.toSorted((a, b) => a - b))
    expect(progress.slice(-2)).toEqual([99, 100])
  })

  it('come in without those that are damaged, also when their messages run in a circle', async () => {
    const circle = { a: { parent: 'b', message: null }, b: { parent: 'a', message: null } }
    const result = await importService.importConversations(
      JSON.stringify([
        { title: 'Broken', create_time: 1, mapping: null },
        {
          title: '',
          create_time: 1,
          mapping: { ...circle, c: { parent: 'a', message: said('user', 'Hello') } },
        },
      ]),
    )
    expect(result).toMatchObject({ success: true, topicsCount: 1, messagesCount: 1 })
    expect(created).toEqual([{ parentId: null, role: 'user', parts: text('Hello') }])
  })
})

it('takes over what Claude thought and which tools it called', async () => {
  const result = await importService.importConversations(
    JSON.stringify([
      {
        name: 'Sum',
        chat_messages: [
          { uuid: 'q', sender: 'human', text: 'What is 2+2?', content: [] },
          {
            uuid: 'a',
            sender: 'assistant',
            content: [
              { type: 'thinking', thinking: 'Let me count' },
              { type: 'tool_use', id: 'call', name: 'add', input: { a: 2 } },
              { type: 'tool_result', tool_use_id: 'call', content: [{ type: 'text', text: '4' }] },
              { type: 'text', text: 'It is 4' },
            ],
          },
        ],
      },
    ]),
  )
  expect(result).toMatchObject({ success: true, messagesCount: 2 })
  expect(created[1]).toMatchObject({
    parentId: 'm1',
    parts: [
      { type: 'reasoning', text: 'Let me count' },
      { type: 'dynamic-tool', toolName: 'add', input: { a: 2 }, state: 'output-available', output: '4' },
      { type: 'text', text: 'It is 4' },
    ],
  })
})

it.each([
  ['not json', undefined, 'Unsupported file format'],
  ['{"a":1}', 'claude', 'The file is not in the format of this import'],
  ['[]', 'chatgpt', 'There are no chats in this file'],
])('says what is wrong with %j', async (content, importer, error) => {
  expect(await importService.importConversations(content, importer)).toEqual({
    success: false,
    topicsCount: 0,
    messagesCount: 0,
    error,
  })
})
