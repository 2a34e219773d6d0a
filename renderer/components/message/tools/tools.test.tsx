import { mainProcess } from '@renderer/services/testing'

import type { MessagePart } from '@shared/data/message'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import {
  type MessageListActions,
  MessageListProvider,
  type MessageListState,
  MessagePartsScopeProvider,
} from '@renderer/components/message-list'

import { CodeStyleProvider } from '../code/CodeStyleProvider'
import { MessageTools } from './MessageTools'
import { TEST_CALLS, toTestPart } from './testCalls'
import { buildToolResponseFromPart } from './toolResponse'

/** What is open is remembered by message. */
let messageId = ''
beforeEach(({ task }) => void (messageId = task.id))

const NO_ACTIONS: MessageListActions = {}

function call(part: MessagePart, actions = NO_ACTIONS) {
  const state = { partsByMessageId: {}, topic: { id: 't1' } } as unknown as MessageListState
  return (
    <MessageListProvider value={{ state, actions, meta: { selectionLayer: false } }}>
      <MessagePartsScopeProvider messageId={messageId} parts={[part]}>
        <CodeStyleProvider>
          <main>
            <MessageTools toolResponse={buildToolResponseFromPart(part)!} />
          </main>
        </CodeStyleProvider>
      </MessagePartsScopeProvider>
    </MessageListProvider>
  )
}

const main = () => document.querySelector('main')!
const shown = () => main().innerText.replaceAll(/\s+/g, ' ').trim()

describe.each(TEST_CALLS)('$name', (given) => {
  it('says what it does and what it has done', async () => {
    const { line, running = `${line} Running`, body } = given
    const screen = await renderUi(call(toTestPart(given, 'input-available')))
    expect(shown()).toBe(running)

    await screen.rerender(call(toTestPart(given, 'output-available')))
    expect(shown()).toBe(line)
    main().querySelector<HTMLElement>('button[aria-expanded=false]')?.click()
    await vi.waitFor(() => expect(shown()).toBe([line, body].filter(Boolean).join(' ')))
    expect(main().querySelector('[onerror]')).toBeNull()

    await screen.rerender(call(toTestPart(given, 'output-error')))
    expect(shown()).toContain('Failed')
    main().querySelector<HTMLElement>('button[aria-expanded=false]')?.click()
    await vi.waitFor(() => expect(shown()).toContain('It broke'))
  })
})

it('says how far a running call has come, where its server tells', async () => {
  const tell = (id: string, progress: number) =>
    mainProcess.emit('mcp.tool.call_progress', { callId: `${id}:slow`, progress })
  await renderUi(
    call({
      type: 'dynamic-tool',
      toolName: 'mcp__x__index',
      toolCallId: 'slow',
      state: 'input-available',
      input: {},
    }),
  )
  tell('another message', 0.2)
  tell(messageId, 0.4)
  await vi.waitFor(() => expect(shown()).toContain('Running 40%'))
  // Steps of nobody knows how many.
  tell(messageId, 3)
  await vi.waitFor(() => expect(shown()).not.toContain('%'))
})

it('reads a large output once, when its call is in sight', async () => {
  const asked = vi.fn(() => ({ found: true, output: 'line\n'.repeat(200_000) }))
  mainProcess.answer('ai.tool.get_result', asked)
  const address = { topicId: 't1', messageId: 'm1', toolCallId: 'big' }
  const part = {
    ...toTestPart(TEST_CALLS[0]!, 'output-available'),
    toolCallId: 'big',
    output: { $deferredToolResult: address },
  } as MessagePart
  await renderUi(
    <>
      <div style={{ height: 5000 }} />
      {call(part)}
      {call(part)}
    </>,
  )
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  expect(asked).not.toHaveBeenCalled()
  main().scrollIntoView()
  await vi.waitFor(() => expect(shown()).toBe('Ran command pdfinfo program-2025.pdf'))
  await page.getByRole('button', { name: 'Ran command' }).first().click()
  await expect.element(page.getByText('Output cut, 977 KB in total').first()).toBeVisible()
  expect(asked.mock.calls).toEqual([[address]])
})

it('says why a search could not be made', async () => {
  const given = TEST_CALLS.find(({ name }) => name === 'web_search')!
  const output = { error: 'No API key', retryable: false }
  await renderUi(call(toTestPart({ ...given, output }, 'output-available')))
  expect(shown()).toBe('Searched the web boiler prices Failed')
  await page.getByRole('button').click()
  await expect.element(page.getByText('No API key')).toBeVisible()
})

it.each([
  ['output-denied', 'Denied'],
  ['output-error', 'Failed'],
] as const)('does not say of a call that it was done when it ends as %s', async (state, end) => {
  const given = TEST_CALLS.find(({ name }) => name === 'Write')!
  await renderUi(call(toTestPart(given, state)))
  expect(shown()).toMatch(new RegExp(`^Writing file .* ${end}$`))
})

it('opens a file from the line of its call, and the call beside it', async () => {
  const openPath = vi.fn()
  const given = TEST_CALLS.find(({ name }) => name === 'Read')!
  await renderUi(call(toTestPart(given, 'output-available'), { openPath }))
  await page.getByRole('button', { name: 'visitors-2025.csv' }).click()
  expect(openPath).toHaveBeenCalledWith('/library/visitors-2025.csv')
  const opener = page.getByRole('button', { name: 'Viewed file' })
  await expect.element(opener).toHaveAttribute('aria-expanded', 'false')
  // Anywhere else in the line.
  await page.getByText('2 lines, 20 B').click({ force: true })
  await expect.element(opener).toHaveAttribute('aria-expanded', 'true')
})

it('shows what there is of a command while it is being written', async () => {
  const part = {
    ...toTestPart(TEST_CALLS[0]!, 'input-available'),
    state: 'input-streaming',
    input: '{"command":"ls -l',
  }
  await renderUi(call(part as MessagePart))
  expect(shown()).toBe('Viewing ls -l Streaming')
})

it('shows the code that connects an agent large, below its call', async () => {
  const data = 'R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
  const given = {
    name: 'mcp__zentri-tools__config',
    input: { action: 'reconnect_channel' },
    output: {
      content: [
        { type: 'text', text: 'Scan it' },
        { type: 'image', data, mimeType: 'image/gif' },
      ],
    },
    line: '',
  }
  await renderUi(call(toTestPart(given, 'output-available')))
  expect(main().querySelector('[data-ui="chat.image-block"] img')!.getAttribute('src')).toBe(
    `data:image/gif;base64,${data}`,
  )
  main().querySelector<HTMLElement>('button[aria-expanded=false]')!.click()
  await expect.element(page.getByText('Scan it')).toBeVisible()
  expect(main().querySelectorAll('img')).toHaveLength(1)
})
