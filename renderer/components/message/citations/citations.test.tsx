import { mainProcess } from '@renderer/services/testing'

import { deferToolOutput, type MessagePart } from '@shared/data/message'
import { describe, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import {
  defaultMessageRenderConfig,
  MessageListProvider,
  type MessageListState,
} from '@renderer/components/message-list'

import { CodeStyleProvider } from '../code/CodeStyleProvider'
import { MessageContent, type ShownMessage } from '..'
import { copySelection, extractSelectedText } from '../selection'
import { withCitationTags } from './markers'
import { convertReferencesToCitations } from './references'
import { resolveMessageCitations, toExportableCitations } from './toolCitations'

const result = (id: string, url: string) => ({ id, url, title: `Page ${id}`, content: `About *${id}*` })
const search = (...output: object[]) =>
  ({
    type: 'tool-web_search',
    toolCallId: 'c1',
    state: 'output-available',
    input: { query: 'a' },
    output,
  }) as unknown as MessagePart
const text = (content: string, more: object = {}) =>
  ({ type: 'text', text: content, state: 'done', ...more }) as MessagePart

const code = '```c++\nint a[3]; // [cite:x-2]  two  blanks\n    b[0]\n```'
const answer = [
  search(result('x-1', 'https://one.example/a_(b)?c=1|2'), result('x-2', 'https://two.example/')),
  text(`First [cite:x-2]. Then [cite:x-1] [cite:x-1]. Nothing[cite:zz].\n\n${code}`),
  text('Again [cite:x-2] and `[cite:x-1]`.'),
]

const show = (parts: MessagePart[], actions = {}) => {
  const message = { id: 'm', role: 'assistant', topicId: 't', status: 'success' } as ShownMessage
  const state = { partsByMessageId: { m: parts }, renderConfig: defaultMessageRenderConfig }
  return renderUi(
    <MessageListProvider
      value={{ state: state as unknown as MessageListState, actions, meta: { selectionLayer: false } }}
    >
      <CodeStyleProvider>
        <MessageContent message={message} />
      </CodeStyleProvider>
    </MessageListProvider>,
  )
}

it('shows the sources of an answer as numbers that lead to them, and leaves code alone', async () => {
  const openCitationsPanel = vi.fn()
  const translation = { type: 'data-translation', data: { content: 'Zuerst [cite:x-2].' } } as MessagePart
  await show([...answer, translation], { openCitationsPanel })
  const numbers = () =>
    [...document.querySelectorAll('a:has(sup)')].map((link) => [link.textContent, link.getAttribute('href')])
  await vi.waitFor(() =>
    expect(numbers()).toEqual([
      ['[1]', 'https://two.example/'],
      ['[2]', 'https://one.example/a_(b)?c=1%7C2'],
      ['[1]', 'https://two.example/'],
      ['[1]', 'https://two.example/'],
    ]),
  )
  expect(document.body.textContent).toContain('Nothing.')
  await vi.waitFor(() =>
    expect(document.querySelector('.code-lines')?.textContent).toContain(
      'int a[3]; // [cite:x-2]  two  blanks',
    ),
  )
  await page.getByRole('button', { name: '2 sources' }).click()
  const [[{ citations }]] = openCitationsPanel.mock.calls
  expect(citations.map(({ number, title }: { number: number; title: string }) => [number, title])).toEqual([
    [1, 'Page x-2'],
    [2, 'Page x-1'],
  ])
})

it('shows the pages that a service has found by itself', async () => {
  const sources = ['https://one.example/', 'https://two.example/'].map(
    (url) => ({ type: 'source-url', sourceId: url, url, title: 'A page' }) as MessagePart,
  )
  await show([text('So it is [2].'), ...sources])
  await expect
    .element(page.getByRole('link', { name: '2', exact: false }))
    .toHaveAttribute('href', 'https://two.example/')
  await expect.element(page.getByRole('button', { name: '2 sources' })).toBeVisible()
  expect(toExportableCitations('So it is [2].', sources).cited).toHaveLength(2)
})

it('tells a site that it is shown only when its card is open', async () => {
  const asked = vi.fn(() => ({ dataUrl: '' }))
  mainProcess.answer('link_preview.fetch_image', asked)
  await show(answer)
  const number = page.getByRole('link', { name: '1', exact: false }).first()
  await expect.element(number).toBeVisible()
  expect(asked).not.toHaveBeenCalled()
  await number.hover()
  await expect.element(page.getByRole('heading', { name: 'Page x-2' })).toBeVisible()
  expect(document.querySelector('article')?.textContent).toBe('About x-2')
  await vi.waitFor(() => expect(asked).toHaveBeenCalledOnce())
})

it('copies numbers that stand together apart', async () => {
  await show([answer[0]!, text('Twice [cite:x-2][cite:x-1], and[^1].\n\n[^1]: Note')])
  const paragraph = () => document.querySelector('.markdown p')!
  await vi.waitFor(() => expect(paragraph().querySelectorAll('sup')).toHaveLength(3))
  const before = paragraph().innerHTML
  getSelection()!.selectAllChildren(document.querySelector('.markdown')!)
  const clipboardData = new DataTransfer()
  copySelection({ clipboardData, defaultPrevented: false, preventDefault() {} })
  const apart = /^Twice\s\[1\]\[2\], and\[1\]\./
  expect(clipboardData.getData('text/plain')).toMatch(apart)
  expect(extractSelectedText(getSelection())).toMatch(apart)
  expect(paragraph().innerHTML).toBe(before)
})

it('leaves out what names a source of an earlier answer', async () => {
  const later = text('As said [cite:x-2, x-3].')
  await show([later])
  await expect.element(page.getByText('As said.')).toBeVisible()
  expect(toExportableCitations((later as { text: string }).text, [later]).content).toBe('As said.')
})

it('writes numbers in brackets for other programs, and code to the byte', () => {
  const { content, cited } = toExportableCitations((answer[1] as { text: string }).text, answer)
  expect(content).toBe(`First [1]. Then [2]. Nothing.\n\n${code}`)
  expect(cited.map(({ url }) => url)).toEqual(['https://two.example/', 'https://one.example/a_(b)?c=1|2'])
})

it('knows the sources of outputs that were too long to come along', () => {
  const long = [
    result('x-1', 'https://one.example/'),
    { ...result('x-2', 'https://b.example'), content: 'a'.repeat(99_999) },
  ]
  const address = { topicId: 't', messageId: 'm', toolCallId: 'c1' }
  for (const output of [long, { content: [{ type: 'text', text: JSON.stringify(long) }] }]) {
    const part = { ...search(), output: deferToolOutput(output, address) } as unknown as MessagePart
    expect(JSON.stringify(part).length).toBeLessThan(1000)
    expect(resolveMessageCitations([part]).byId.get('x-2')).toMatchObject({ url: 'https://b.example' })
  }
})

describe('a tool is cited', () => {
  const output = [result('a', 'https://a.example')]
  it.each([
    [true, { type: 'tool-web_search' }],
    [false, { type: 'tool-web_search', state: 'output-error' }],
    [false, { type: 'dynamic-tool', toolName: 'web_search' }],
    [true, { type: 'dynamic-tool', toolName: 'mcp__zentri-tools__web_search' }],
    [false, { type: 'dynamic-tool', toolName: 'mcp__other__web_search' }],
    [true, { type: 'tool-tool_invoke', input: { name: 'web_fetch' } }],
    [
      true,
      {
        type: 'dynamic-tool',
        toolName: 'mcp__zentri-tools__web_search',
        output: { content: [{ type: 'text', text: JSON.stringify(output) }], metadata: { type: 'mcp' } },
      },
    ],
  ])('%s: %o', (isCited, part) => {
    const call = { toolCallId: 'c', state: 'output-available', input: {}, output, ...part }
    expect(resolveMessageCitations([call as unknown as MessagePart]).byId.size).toBe(isCited ? 1 : 0)
  })
})

describe('sources of older messages', () => {
  const web = (results: unknown, source = 'websearch') => ({
    category: 'citation',
    citationType: 'web',
    content: { results, source },
  })
  it('are found by their place in the list, repeats included', () => {
    const citations = convertReferencesToCitations([
      web([
        { url: 'https://a.example' },
        { url: 'https://b.example' },
        { url: 'https://a.example' },
        'https://c.example',
      ]),
    ])
    expect(citations.map(({ number, url }) => [number, url])).toEqual([
      [1, 'https://a.example'],
      [2, 'https://b.example'],
      [4, 'https://c.example'],
    ])
    const tag = (number: number, url: string) => `[<sup data-citation="${number}">${number}</sup>](<${url}>)`
    expect(withCitationTags('x[2], y[3], z[4], `a[2]`, [5] and [2](b)', citations)).toBe(
      `x${tag(2, 'https://b.example')}, y${tag(1, 'https://a.example')}, z${tag(4, 'https://c.example')}, \`a[2]\`, [5] and [2](b)`,
    )
  })

  it('come from knowledge and memories too', () => {
    const citations = convertReferencesToCitations([
      {
        category: 'citation',
        citationType: 'knowledge',
        content: [
          { id: 2, content: 'a', sourceUrl: '[Report](http://file/1.pdf)' },
          { id: 2, content: 'b', sourceUrl: 'https://b.example' },
        ],
      },
      { category: 'citation', citationType: 'memory', content: [{ memory: 'Likes tea' }] },
    ])
    expect(citations).toMatchObject([
      { number: 2, title: 'Report', url: 'http://file/1.pdf' },
      { number: 1, url: 'https://b.example' },
      { number: 3, title: 'Memory', url: '' },
    ])
    expect(withCitationTags('Tea [3]', citations)).toBe('Tea\u00a0<sup data-citation="3">3</sup>')
    expect(withCitationTags('1. [3]', citations)).toBe('1. <sup data-citation="3">3</sup>')
  })
})
