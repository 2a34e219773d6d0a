import { mainProcess } from '@renderer/services/testing'

import type { MessagePart } from '@shared/data/message'
import type { StreamStatus } from '@shared/data/cache'
import { describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import {
  defaultMessageRenderConfig,
  type MessageListActions,
  MessageListProvider,
  type MessageListState,
  type MessageRenderConfig,
} from '@renderer/components/message-list'

import { MessageContent, type ShownMessage } from '.'
import { CodeStyleProvider } from './code/CodeStyleProvider'
import { SelectionContextMenu } from './selection'

interface Scene extends Partial<ShownMessage> {
  parts: object[]
  actions?: MessageListActions
  config?: Partial<MessageRenderConfig>
  translation?: string
}

let messages = 0

/** A message in a list that offers `actions`. */
function scene({ parts, actions = {}, config, translation, ...fields }: Scene) {
  const id = fields.id ?? `m${(messages += 1)}`
  const message: ShownMessage = {
    id,
    role: 'assistant',
    topicId: `topic-of-${id}`,
    assistantId: '',
    parentId: null,
    status: 'success',
    createdAt: new Date().toISOString(),
    ...fields,
  }
  const state = {
    partsByMessageId: { [id]: parts as MessagePart[] },
    renderConfig: { ...defaultMessageRenderConfig, ...config },
    translationOverlay:
      translation === undefined ? {} : { [id]: { content: translation, targetLanguage: 'pt' } },
  } as unknown as MessageListState
  return (
    <MessageListProvider value={{ state, actions, meta: { selectionLayer: false } }}>
      <CodeStyleProvider>
        <main>
          <MessageContent message={message} />
        </main>
      </CodeStyleProvider>
    </MessageListProvider>
  )
}

const shown = () => document.querySelector('main')!.innerText.replaceAll(/\s+/g, ' ').trim()

const text = (content: string, more: object = {}) => ({ type: 'text', text: content, state: 'done', ...more })
const thought = {
  type: 'reasoning',
  text: 'Paris, I think.',
  state: 'done',
  providerMetadata: { zentri: { thinkingMs: 7000 } },
}
const call = (state: string, more: object = {}) => ({
  type: 'dynamic-tool',
  toolName: 'mcp__atlas__look_up',
  toolCallId: 'c1',
  state,
  input: { query: 'capital of France' },
  ...more,
})
const error = (message: string, more: object = {}) => ({
  type: 'data-error',
  data: { name: 'Error', message, stack: null, ...more },
})

describe('shows every kind of part', () => {
  it.each<[string, Scene, string]>([
    ['a question, as it was typed', { role: 'user', parts: [text('*no* Markdown')] }, '*no* Markdown'],
    [
      'a question to chosen models',
      { role: 'user', mentions: [{ id: 'm', provider: 'p', name: 'Mo' }], parts: [text('Hi')] },
      '@Mo Hi',
    ],
    ['an answer', { parts: [{ type: 'step-start' }, text('It is **Paris**.')] }, 'It is Paris.'],
    [
      'code',
      { parts: [{ type: 'data-code', data: { content: 'let a = "```"', language: 'js' } }] },
      'js let a = "```"',
    ],
    [
      'a file',
      {
        parts: [{ type: 'file', mediaType: 'application/pdf', url: 'file:///map.pdf', filename: 'map.pdf' }],
      },
      'map.pdf PDF',
    ],
    [
      'a film of the web, which nobody has asked for',
      {
        parts: [1, 2].map((startTime) => ({
          type: 'data-video',
          data: { url: 'https://a.example/film.mp4', startTime },
        })),
      },
      'This video cannot be played here',
    ],
    ['thoughts, folded', { parts: [thought, text('Paris')] }, 'Thinking · 7 s Paris'],
    [
      'thoughts in full',
      { parts: [thought, text('Paris')], config: { thoughtAutoCollapse: false } },
      'Thinking · 7 s Paris, I think. Paris',
    ],
    [
      'a call that ended well',
      { parts: [call('output-available'), text('Paris')], config: { thoughtAutoCollapse: false } },
      '1 tool call atlas : look_up capital of France Paris',
    ],
    [
      'a call that failed',
      { parts: [call('output-error', { errorText: 'No atlas' })], config: { thoughtAutoCollapse: false } },
      '1 tool call atlas : look_up capital of France Failed',
    ],
    [
      'a call that failed, folded',
      { parts: [call('output-error'), text('Sorry')] },
      '1 tool call Failed Sorry',
    ],
    [
      'a call that was left behind',
      { parts: [call('input-available')], config: { thoughtAutoCollapse: false } },
      '1 tool call atlas : look_up capital of France Stopped',
    ],
    [
      'folded steps, and which of them came to nothing',
      {
        parts: [
          call('output-available'),
          text('First'),
          { ...call('output-denied'), toolName: 'Write', input: { file_path: '/a/total.py' } },
          text('Then'),
          call('output-error', { errorText: 'No atlas' }),
          call('output-available', { toolCallId: 'c2' }),
          text('Done'),
        ],
        config: { thoughtAutoCollapse: false },
      },
      '4 tool calls Searched related content atlas : look_up capital of France First ' +
        'Writing file total.py Denied Then 2 tool calls Failed: 1 Done',
    ],
    [
      'the files that an agent has made, each once, at the end',
      {
        parts: [
          { path: '/a/plan.pdf', description: 'Draft' },
          { path: ' /a/plan.pdf ', description: 'Final' },
        ]
          .map((file): object => ({
            ...call('output-available'),
            toolName: 'report_artifacts',
            input: { artifacts: [file] },
          }))
          .concat(text('Here it is')),
      },
      'Here it is plan.pdf Final',
    ],
    ['nothing of a subagent', { parts: [text('Mine'), text('Theirs', { parentToolUseId: 'c1' })] }, 'Mine'],
    [
      'nothing of what is no news for people',
      {
        parts: [
          { type: 'data-clear', data: {} },
          { type: 'data-knowledge-scope', data: { baseIds: [] } },
          { type: 'data-agent-task-event', data: { taskId: 't' } },
        ],
      },
      '',
    ],
    ['a stop before the first word', { status: 'paused', parts: [] }, 'Stopped'],
    ['an end without a reason', { status: 'error', parts: [] }, 'The answer was interrupted'],
    [
      'an answer without a word',
      { parts: [text('')] },
      'The model answered with nothing. Ask again, or ask another model.',
    ],
    [
      'a summary',
      { parts: [{ type: 'data-compact', data: { content: 'Long ago', compactedContent: '4 messages' } }] },
      '📦 Summary of older messages 4 messages',
    ],
    [
      'a compaction',
      {
        parts: [
          {
            type: 'data-compaction-anchor',
            data: { status: 'done', phase: 'agent-session', preTokens: 9004, postTokens: 4000 },
          },
        ],
      },
      'Older messages summarized, 5,004 tokens saved',
    ],
    [
      'a compaction that saved nothing',
      {
        parts: [
          {
            type: 'data-compaction-anchor',
            data: { status: 'done', phase: 'in-loop', preTokens: 4, postTokens: 4 },
          },
        ],
      },
      'Older messages summarized',
    ],
    [
      'a compaction that failed',
      {
        parts: [
          {
            type: 'data-compaction-anchor',
            data: { status: 'failed', phase: 'in-loop', reason: 'No credit' },
          },
        ],
      },
      'Older messages could not be summarized, and the model may no longer see them: No credit',
    ],
    [
      'missing tools',
      { parts: [{ type: 'data-missing-tools', data: { serverName: 'Files' } }, text('Hi')] },
      'Files was not ready, so its tools were missing Hi',
    ],
    [
      'a reset',
      { parts: [{ type: 'data-conversation-reset', data: {} }] },
      'The model no longer sees what stands above',
    ],
    [
      'a translation',
      { parts: [text('Hi'), { type: 'data-translation', data: { content: 'Olá' } }] },
      'Hi Olá',
    ],
    [
      'a translation that is coming',
      { parts: [text('Hi'), { type: 'data-translation', data: { content: '' } }], translation: 'Ol' },
      'Hi Ol',
    ],
    [
      'an error between two texts',
      { parts: [text('It'), error('Broken pipe'), text('is Paris')] },
      'It Broken pipe is Paris',
    ],
  ])('%s', async (_name, given, expected) => {
    await renderUi(scene(given))
    await vi.waitFor(() => expect(shown()).toBe(expected))
  })

  it('pictures, which open in large', async () => {
    const url = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
    await renderUi(scene({ parts: [1, 2].map(() => ({ type: 'file', mediaType: 'image/gif', url })) }))
    await page.getByRole('button').first().click()
    await expect.element(page.getByRole('dialog')).toBeVisible()
  })
})

describe('says what a running turn is doing', () => {
  it.each<[string, StreamStatus['status'] | undefined, object[], string]>([
    ['before anything comes', undefined, [], 'Preparing'],
    [
      'while it thinks',
      'streaming',
      [{ ...thought, state: 'streaming', text: 'First. Then' }],
      'Processing Thinking First.',
    ],
    ['while a tool works', 'streaming', [thought, call('input-available')], 'Processing Using tools'],
    ['while it writes', 'streaming', [thought, text('It is', { state: 'streaming' })], 'Processing It is'],
    [
      'when it thinks in silence after its first words',
      'streaming',
      [text('Hm'), { type: 'reasoning', text: '', state: 'streaming' }],
      'Hm Thinking',
    ],
    ['while it waits for the user', 'awaiting-approval', [thought], 'Processing'],
    ['after the end', 'done', [thought], 'Thinking · 7 s'],
  ])('%s', async (_name, status, parts, expected) => {
    const id = `m${(messages += 1)}`
    if (status) {
      mainProcess.syncCache({
        type: 'shared',
        key: `topic.stream.statuses.topic-of-${id}`,
        value: { status, turnId: 't', activeExecutions: [], awaitingApprovalAnchors: [] },
      })
    }
    // However slowly it is drawn, the turn has not lasted long enough for its time to be told.
    const createdAt = new Date(Date.now() + 3_600_000).toISOString()
    await renderUi(scene({ id, status: 'pending', parts, createdAt }))
    await vi.waitFor(() => expect(shown()).toBe(expected))
  })
})

describe('tells what to do about an error', () => {
  const actions = {
    regenerateMessage: vi.fn(),
    navigateErrorTarget: vi.fn(),
    openErrorDetail: vi.fn(),
    renderRegenerateModelPicker: ({ trigger }) => trigger,
  } satisfies MessageListActions

  it.each([
    ['a wrong key', error('Incorrect API key', { statusCode: 401 }), /key was refused/, 'Open settings'],
    ['no connection', error('fetch failed'), /could not be reached/, 'Retry'],
    ['too many requests', error('Slow down', { statusCode: 429 }), /Wait a moment/, 'Retry'],
    [
      'an unknown model',
      error('The model "x" does not exist'),
      /does not offer/,
      'Answer with another model',
    ],
    [
      'a long conversation',
      error('maximum context length is 8192'),
      /more text here/,
      'Answer with another model',
    ],
    [
      'a text of its own',
      error('x', { i18nKey: 'web_search_api_key_missing' }),
      /no API key/,
      'Open settings',
    ],
    [
      'a status alone',
      error('Unprocessable', { statusCode: 422 }),
      /could not process the request. Unprocessable/,
      'Retry',
    ],
    ['no word at all', error(''), /Unknown error/, 'Retry'],
  ])('%s', async (_name, part, words, remedy) => {
    await renderUi(scene({ parts: [part], actions }))
    const block = page.getByRole('group', { name: 'Error' })
    await expect.element(block.getByRole('button').first()).toHaveTextContent(remedy)
    expect(shown()).toMatch(words)
  })

  it('and does it', async () => {
    const model = { id: 'm', name: 'M', provider: 'my own', group: '' }
    await renderUi(scene({ id: 'failed', model, parts: [error('Unauthorized')], actions }))
    await page.getByRole('button', { name: 'Open settings' }).click()
    expect(actions.navigateErrorTarget).toHaveBeenCalledWith('/settings/provider?id=my%20own')
    await page.getByRole('button', { name: 'Retry' }).click()
    expect(actions.regenerateMessage).toHaveBeenCalledWith('failed')
    await page.getByRole('button', { name: 'Show details' }).click()
    expect(actions.openErrorDetail.mock.lastCall).toMatchObject([
      { partId: 'failed-part-0', error: { message: 'Unauthorized' } },
    ])
  })
})

it('opens and closes by the keyboard, and remembers it', async () => {
  const view = scene({ id: 'folded', parts: [thought, text('Paris')] })
  const screen = await renderUi(view)
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByRole('button', { name: 'Thinking · 7 s' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Paris, I think.')).toBeVisible()
  await screen.unmount()
  await renderUi(view)
  await expect
    .element(page.getByRole('button', { name: 'Thinking · 7 s' }))
    .toHaveAttribute('aria-expanded', 'true')
})

it('shows a part again that could not be drawn while it was arriving', async () => {
  const half = {
    get query(): string {
      throw new Error('half')
    },
  }
  const given = (part: object): Scene => ({
    id: 'half',
    parts: [part, text('Paris')],
    config: { thoughtAutoCollapse: false },
  })
  const screen = await renderUi(scene(given(call('input-streaming', { input: half }))))
  await vi.waitFor(() => expect(shown()).toBe('1 tool call This content block failed to render half Paris'))
  await screen.rerender(scene(given(call('output-available'))))
  await vi.waitFor(() => expect(shown()).toBe('1 tool call atlas : look_up capital of France Paris'))
})

it('shows pictures and films from the disk', async () => {
  window.api.file = { addressOf: (url: string) => url.replace('file://', 'blob:') } as typeof window.api.file
  await renderUi(
    scene({
      parts: [
        { type: 'file', mediaType: 'image/png', url: 'file:///a/map.png' },
        { type: 'data-video', data: { filePath: '/a/film.mp4', startTime: 12.9 } },
      ],
    }),
  )
  expect(document.querySelector('main img')?.getAttribute('src')).toBe('blob:/a/map.png')
  const film = document.querySelector('video')!
  expect(film.getAttribute('src')).toBe('blob:/a/film.mp4')
  film.dispatchEvent(new Event('loadedmetadata'))
  expect(film.currentTime).toBe(12)
})

const PICTURE = document.createElement('canvas').toDataURL()
it.each<[string, object]>([
  ['of an answer', { type: 'text', text: `![My map: 2.png](${PICTURE})` }],
  ['that was sent', { type: 'file', mediaType: 'image/png', url: PICTURE, filename: 'My map: 2.png' }],
])('saves a picture %s by its name', async (_, part) => {
  const saveImage = vi.fn(async () => true)
  window.api.file = { saveImage } as unknown as typeof window.api.file
  await renderUi(
    <SelectionContextMenu>
      <div>{scene({ parts: [part] })}</div>
    </SelectionContextMenu>,
  )
  await page.getByRole('button', { name: 'My map: 2.png' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Save' }).click()
  await vi.waitFor(() =>
    expect(saveImage).toHaveBeenCalledWith('My map: 2', expect.stringMatching(/^data:image\/png;/)),
  )
})

it.each([true, false])(
  'shows a question with its tokens in their places, Markdown %s',
  async (isMarkdown) => {
    const token = (kind: string, id: string, label: string, textOffset: number, promptText?: string) => ({
      kind,
      id,
      label,
      textOffset,
      index: textOffset,
      ...(promptText && { promptText }),
    })
    const tokens = [
      token('skill', 'skill:a', 'Poet', 4, 'BE A POET'),
      token('quote', 'q', 'Gone', 6, 'no longer there'),
      token('file', 'file:f1', 'notes.txt', 18),
    ]
    const parts = [
      text('Now BE A POET on  $&', { providerMetadata: { zentri: { composer: { version: 1, tokens } } } }),
      ...['f1', 'f2'].map((fileTokenSourceId) => ({
        type: 'file',
        mediaType: 'text/plain',
        url: 'https://a.example/notes.txt',
        filename: 'notes.txt',
        providerMetadata: { zentri: { fileTokenSourceId } },
      })),
    ]
    await renderUi(scene({ role: 'user', parts, config: { renderInputMessageAsMarkdown: isMarkdown } }))
    await vi.waitFor(() => expect(shown()).toBe('Now Poet on notes.txt $& notes.txt TXT'))
    expect(document.querySelectorAll('[data-composer-token-kind]')).toHaveLength(2)
  },
)
