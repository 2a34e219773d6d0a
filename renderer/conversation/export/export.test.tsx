import { mainProcess } from '@renderer/services/testing'
import '@renderer/components/kit/testing'

import type { MessagePart } from '@shared/data/message'
import { beforeEach, expect, it, vi } from 'vitest'

import {
  exportMessageAsMarkdown,
  getRoleText,
  getTopicMessagesForExport,
  messageToMarkdown,
  messageToMarkdownWithReasoning,
  processCitations,
  saveConversation,
} from '.'
import { copyConversation } from './conversation'
import { messagesToMarkdown } from './messageMarkdown'
import { getTitleFromString } from './titles'

const text = (content: string): MessagePart => ({ type: 'text', text: content })
const code = '```c++\nint a[1];  // two  blanks [cite:x-1]\n    b[2]\n```'
const answer = {
  role: 'assistant',
  createdAt: '2026-03-04T05:06:07',
  parts: [
    { type: 'reasoning', text: '<think>\nOne\n<a href="x">two</a>' },
    {
      type: 'tool-web_search',
      toolCallId: 'c',
      state: 'output-available',
      input: {},
      output: ['1', '2'].map((id) => ({
        id: `x-${id}`,
        url: `https://${id}.example`,
        title: `Page ${id}`,
        content: '',
      })),
    },
    text(`- One [cite:x-2][cite:x-1]\n  - nested \`a[1]\` [9]\n\n${code}\n\nEnd [cite:x-2].`),
  ] as MessagePart[],
}

const set = (name: string, value: unknown) =>
  mainProcess.setPreference(`data.export.markdown.${name}` as 'app.language', value as null)
const files = vi.fn((_name: string, _content: string): Promise<string | undefined> => Promise.resolve('/a'))
beforeEach(() => {
  files.mockClear()
  window.api.file = { save: files, write: files } as unknown as typeof window.api.file
  for (const name of ['standardize_citations', 'exclude_citations', 'show_model_name']) set(name, false)
  set('path', '')
})

it('names sources by numbers in plain copies too, and keeps what was said before the search', async () => {
  const written = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  const said = {
    ...answer,
    parts: [text('The door has a code.'), answer.parts[1]!, text('So it is [cite:x-2].')],
  }
  await copyConversation({ name: 'Tea', getMessages: () => Promise.resolve([said]) }, 'plainText')
  expect(written).toHaveBeenCalledWith(
    expect.stringMatching(/^Tea\n\nAssistant:\nThe door has a code\.\n\nSo it is \[1\]\.\n+\[1\] Page 2/),
  )
})

it('numbers the sources of an answer, and leaves everything else as it is, to the byte', async () => {
  const body = (one: string, end: string) =>
    `## 🤖 Assistant\n\n- One ${one}\n  - nested \`a[1]\` [9]\n\n${code}\n\nEnd${end}.`
  const list = ['[1] [Page 2](https://2.example)', '[2] [Page 1](https://1.example)']
  expect(await messageToMarkdown(answer)).toBe(`${body('[1][2]', ' [1]')}\n\n${list.join('\n\n')}`)
  set('standardize_citations', true)
  const footnotes = list.map((line) => line.replace(/^\[(\d)\]/, '[^$1]:'))
  expect(await messageToMarkdown(answer)).toBe(`${body('[^1][^2]', ' [^1]')}\n\n${footnotes.join('\n\n')}`)
  expect(await messageToMarkdown(answer, true)).toBe(`${body('', '').replace('One ', 'One')}\n`)
})

it.each([
  ['a[0] and `b[0]` [0](c) \\[0\\]', 'a and `b[0]` [0](c) \\[0\\]', 'a[^0] and `b[0]` [0](c) \\[0\\]'],
  [
    'x [<sup data-citation="3">3</sup>](<https://a.example>) y <sup data-citation="4">4</sup>.',
    'x y.',
    'x [^3] y [^4].',
  ],
  [
    '    indented[1]\n\n> quoted [1]  \n> more',
    '    indented[1]\n\n> quoted  \n> more',
    '    indented[1]\n\n> quoted [^1]  \n> more',
  ],
])('changes the marks in %j alone', (before, removed, normalized) => {
  expect(processCitations(before)).toBe(removed)
  expect(processCitations(before, 'normalize')).toBe(normalized)
})

it('folds the reasoning above the answer', async () => {
  const markdown = await messageToMarkdownWithReasoning(answer)
  expect(markdown).toContain('<summary>Thinking</summary>\n    One<br>two\n  </details>')
})

it('takes a question at its word, but makes no code of one that follows files', async () => {
  const parts = [text('     What does [cite:x-1] mean?')]
  expect(await messageToMarkdown({ role: 'user', parts })).toBe('## 🧑‍💻 User\n\nWhat does [cite:x-1] mean?\n')
  const lines = [text('Rent 12\nPhone 5')]
  expect(await messageToMarkdown({ role: 'user', parts: lines })).toContain('Rent 12  \nPhone 5')
  const formulas = [text('Why is \\(a^2\\) so?\n\n| f |\n|---|\n| $|x|$ |')]
  const written = await messageToMarkdown({ role: 'user', parts: formulas })
  expect(written).toContain('Why is $a^2$ so?')
  expect(written).toContain('| $\\vert{}x\\vert{}$ |')
})

it.each([
  ['# Harvest **letter**\n\nDear all', 'Harvest letter'],
  ['Dear Ms. Okafor,\n\nthank you.', 'Dear Ms. Okafor'],
  ['Sure! Here is a short summary of the meeting', 'Sure! Here is a short summary'],
  ['\n| City | People |\n|---|--:|\n| Lyon | 5 |', 'City'],
  ['', ''],
])('is called by its first words: %j', (text, title) => {
  expect(getTitleFromString(text)).toBe(title)
})

it('names who speaks', async () => {
  const author = { name: 'Ann', emoji: '🦊' }
  expect(await getRoleText('assistant', 'GPT', 'openai', author)).toBe('🦊 Ann')
  set('show_model_name', true)
  set('show_model_provider', true)
  expect(await getRoleText('assistant', 'GPT', 'openai', author)).toBe('🦊 Ann | GPT | OpenAI')
  expect(await getRoleText('assistant', 'GPT', 'openai', undefined)).toBe('🤖 GPT | OpenAI')
  expect(await getRoleText('user', undefined, undefined, undefined)).toBe('🧑‍💻 User')
  set('show_model_provider', false)
})

it('saves one export at a time, where the user says or has said before', async () => {
  const dialog = Promise.withResolvers<string | undefined>()
  files.mockReturnValueOnce(dialog.promise)
  const first = exportMessageAsMarkdown({ ...answer, parts: [text('# **GPT-4.1** notes: *final*\n\nMore')] })
  await vi.waitFor(() => expect(files).toHaveBeenCalledOnce())
  await exportMessageAsMarkdown(answer)
  dialog.resolve(undefined)
  await first
  expect(files.mock.calls.map(([name]) => name)).toEqual(['GPT-4.1 notes – final.md'])

  set('path', '/exports')
  mainProcess.serve('GET', '/topics/t/messages', () => ({ items: [], activeNodeId: null }))
  await saveConversation({ name: 'My: topic', getMessages: () => getTopicMessagesForExport('t') })
  expect(files.mock.calls[1]).toEqual([
    expect.stringMatching(/^\/exports\/My – topic \d{4}(-\d\d){5}\.md$/),
    '# My: topic',
  ])
})

it('reads what holds of a topic, and no more of a long one than is asked for', async () => {
  const page = (...ids: string[]) => ids.map((id) => ({ message: { id, role: 'user', data: { parts: [] } } }))
  mainProcess.serve('GET', '/topics/long/messages', ({ params }) => {
    expect(params).not.toHaveProperty('includeSiblings')
    return params?.['cursor'] ? { items: page('1', '2') } : { items: page('3', '4'), nextCursor: 'older' }
  })
  const read = async (maxMessages?: number) =>
    (await getTopicMessagesForExport('long', { maxMessages })).map(({ id }) => id)
  expect(await read()).toEqual(['1', '2', '3', '4'])
  expect(await read(2)).toEqual(['3', '4'])
})

it('leads each footnote of a chat to its own text', async () => {
  const says = (content: string) => ({ role: 'assistant', parts: [text(content)] })
  const messages = [
    says('One[^1] two[^a]\n\n[^1]: First\n[^a]: Second'),
    says('`[^1]` Three[^1] four[^2]\n\n[^1]: Third\n[^2]: Fourth'),
  ]
  expect(await messagesToMarkdown(messages)).toBe(
    [
      '## 🤖 Assistant\n\nOne[^1] two[^a]\n\n[^1]: First\n[^a]: Second',
      '## 🤖 Assistant\n\n`[^1]` Three[^2] four[^3]\n\n[^2]: Third\n[^3]: Fourth',
    ].join('\n\n'),
  )
})

it('writes what is meant so that programs read it by the letter', async () => {
  const said = '$5%$ Press <Enter> or <kbd>A</kbd>, not `<b>`\n9\n---\n3. a\n2. b'
  const written = '$5\\%$ Press \\<Enter> or <kbd>A</kbd>, not `<b>`  \n9\n\n---\n3. a\n2) b'
  const messages = ['user', 'assistant'].map((role) => ({ role, parts: [text(said)] }))
  const [asked, answered] = (await messagesToMarkdown(messages)).split(/\n*## .*\n\n/).slice(1)
  expect([asked, answered]).toEqual([written, written])
})

it('shows the pictures that a model has painted, where they stand in its answer', async () => {
  const id = '01a2d5f9-3dc9-7203-b244-d7e6f22f21b8'
  mainProcess.answer('file.batch_get_physical_paths', () => ({ [id]: `/data/${id}.png` }))
  const painted = (output: unknown) =>
    ({
      type: 'tool-generate_image',
      toolCallId: 'p',
      state: 'output-available',
      input: {},
      output,
    }) as MessagePart
  const kept = `![Leaf \\[1\\]](<file:///data/${id}.png>)`
  const told = { content: [{ type: 'text', text: `Generated 1 image(s): Leaf [1] (${id})` }] }
  for (const output of [[{ id, name: 'Leaf [1]' }], told]) {
    const markdown = await messagesToMarkdown([
      { role: 'assistant', parts: [painted(output), text('A leaf.')] },
    ])
    expect(markdown).toContain(`\n\n${kept}\n\nA leaf.`)
  }
  const own: MessagePart = { type: 'file', mediaType: 'image/png', url: 'data:image/png;base64,AA==' }
  expect(await messagesToMarkdown([{ role: 'assistant', parts: [own] }])).toContain('![](<data:image/png')
})
