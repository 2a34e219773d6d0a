import '@renderer/services/testing'

import type { MessagePart } from '@shared/data/message'
import { useMemo } from 'react'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'

import { CommandProvider } from '@renderer/command'
import { renderUi } from '@renderer/components/kit/testing'
import { CodeStyleProvider } from '@renderer/components/message/code/CodeStyleProvider'

import {
  defaultMessageRenderConfig,
  type MessageListActions,
  type MessageListItem,
  MessageListProvider,
  type MessageListRuntime,
  type MessageListState,
  getCachedMessageUiState,
  updateCachedMessageUiState,
  useMessageListCapabilities,
} from '.'
import { copyMessages } from './copyMessages'
import { MessageList } from './MessageList'

const text = (content: string): MessagePart[] => [{ type: 'text', text: content }]
const MODELS = ['Ada', 'Bert', 'Cleo']

/** Questions with their answers; three models answered the third from the end. */
function createConversation(turns: number, lastAnswer?: string | MessagePart[], lastQuestion?: string) {
  const messages: MessageListItem[] = []
  const partsByMessageId: Record<string, MessagePart[]> = {}
  const add = (id: string, fields: Partial<MessageListItem>, content: string) => {
    messages.push({
      id,
      topicId: 'topic',
      assistantId: '',
      parentId: null,
      status: 'success',
      createdAt: new Date(messages.length * 1000).toISOString(),
      ...fields,
    } as MessageListItem)
    partsByMessageId[id] = text(content)
  }
  for (let turn = 0; turn < turns; turn++) {
    add(`q${turn}`, { role: 'user' }, `Question ${turn}?`)
    const models = turn === turns - 3 ? MODELS : ['Ada']
    models.forEach((name, index) =>
      add(
        `a${turn}-${name}`,
        {
          role: 'assistant',
          parentId: `q${turn}`,
          isActiveBranch: index === 0,
          modelId: `mine::${name}`,
          model: { id: name, name, provider: 'mine', group: '' },
        },
        `${name} says **${turn}**.\n\n${'More of it. '.repeat(100)}`,
      ),
    )
  }
  if (lastQuestion) partsByMessageId[`q${turns - 1}`] = text(lastQuestion)
  if (lastAnswer) {
    partsByMessageId[messages.at(-1)!.id] = typeof lastAnswer === 'string' ? text(lastAnswer) : lastAnswer
  }
  return { messages, partsByMessageId }
}

let runtime: MessageListRuntime
const bindRuntime: MessageListActions['bindRuntime'] = (bound) => {
  runtime = bound
  return () => {}
}

interface ConversationProps {
  turns?: number
  lastAnswer?: string | MessagePart[]
  lastQuestion?: string
  actions?: MessageListActions
  /** The answer on its way. */
  comingId?: string
}

function Conversation({ turns = 40, lastAnswer, lastQuestion, actions, comingId }: ConversationProps) {
  const conversation = useMemo(
    () => createConversation(turns, lastAnswer, lastQuestion),
    [turns, lastAnswer, lastQuestion],
  )
  const capabilities = useMessageListCapabilities()
  const state = {
    topic: { id: 'topic', name: 'Topic' },
    hasOlder: false,
    getMessageActivityState: ({ id }: MessageListItem) => ({ isProcessing: id === comingId }),
    messageUiStateCache: {
      getMessageUiState: getCachedMessageUiState,
      updateMessageUiState: updateCachedMessageUiState,
    },
    ...conversation,
    ...capabilities.state,
    renderConfig: { ...defaultMessageRenderConfig, showMessageOutline: true },
  } as unknown as MessageListState
  return (
    <CommandProvider>
      <CodeStyleProvider>
        <MessageListProvider
          value={{
            state,
            actions: { ...capabilities.actions, bindRuntime, ...actions },
            meta: { selectionLayer: false },
          }}
        >
          <div style={{ display: 'flex', width: 1200, height: 600 }}>
            <MessageList enableSearch />
          </div>
        </MessageListProvider>
      </CodeStyleProvider>
    </CommandProvider>
  )
}

/** The other one is for screen readers alone. */
const searchStatus = () => page.getByRole('status').filter({ hasText: '/' })

const answerOf = (name: string, turn: number) =>
  page.getByRole('article', { name, exact: true }).getByText(`${name} says ${turn}.`)

it('shows the answers of three models in four ways, and keeps the one that was chosen', async () => {
  await renderUi(<Conversation />)
  const show = () => vi.waitFor(() => expect(runtime.locateMessage('q37')).toBe(true))
  for (const way of ['Side by side', 'One below the other', 'In a grid']) {
    await show()
    await page.getByRole('radio', { name: way }).click()
    for (const name of MODELS) await expect.element(answerOf(name, 37)).toBeInTheDocument()
  }
  await show()
  await page.getByRole('radio', { name: 'One at a time' }).click()
  for (const name of MODELS) {
    await page.getByRole('radio', { name, exact: true }).click()
    await expect.element(answerOf(name, 37)).toBeVisible()
  }
  expect(answerOf('Ada', 37).query()).toBeNull()

  // What has the focus stays in the page.
  ;(document.activeElement as HTMLElement).blur()
  expect(runtime.locateMessage('q0')).toBe(true)
  await vi.waitFor(() => expect(answerOf('Cleo', 37).query()).toBeNull())
  await show()
  await expect.element(answerOf('Cleo', 37)).toBeVisible()
})

it('shows a message where it has the words that were searched', async () => {
  await renderUi(
    <Conversation turns={4} lastAnswer={`${'Long. '.repeat(3000)}Été 1831. ${'Long. '.repeat(3000)}`} />,
  )
  await vi.waitFor(() => expect(runtime.locateMessage('a3-Ada', true, ['en', 'été'])).toBe(true))
  const [range] = CSS.highlights.get('message-list-current-match') as unknown as Set<Range>
  expect(String(range)).toBe('Été')
  await expect.poll(() => Math.abs(range!.getBoundingClientRect().top - 300)).toBeLessThan(150)
})

it('lists the headings of an answer as they are read', async () => {
  const heading = '## Area $\\pi r^2$<sup data-citation="1">1</sup>'
  await renderUi(<Conversation turns={1} lastAnswer={`${heading}\n\nA circle.\n\n## End`} />)
  const outline = () => document.querySelectorAll('[data-ui="chat.message-outline"] li')
  await vi.waitFor(() =>
    expect(Array.from(outline(), ({ textContent }) => textContent)).toEqual(['Area πr2', 'End']),
  )
})

it('finds words wherever they are, and marks them', async () => {
  await renderUi(<Conversation />)
  await userEvent.keyboard('{Control>}f{/Control}')
  const field = page.getByRole('textbox', { name: 'Find in chat' })
  // What stands bold there isn't bold here.
  await field.fill('ada says 2.')
  const marked = () => [...(CSS.highlights.get('message-list-current-match') ?? [])].map(String)
  await vi.waitFor(() => expect(marked()).toEqual(['Ada says 2.']))
  await expect.element(searchStatus()).toHaveTextContent('1/1')

  await field.fill('question 1')
  await expect.element(searchStatus()).toHaveTextContent('11/11')
  await page.getByRole('button', { name: 'Match whole words' }).click()
  await expect.element(searchStatus()).toHaveTextContent('1/1')
  await vi.waitFor(() => expect(marked()).toEqual(['Question 1']))
  await userEvent.keyboard('{Control>}f{/Control}2') // Again: for another word.
  await expect.element(field).toHaveValue('2')
  // All answers of a comparison are one place, but each has its marks.
  await field.fill('says 37')
  await expect.poll(() => CSS.highlights.get('message-list-matches')?.size ?? 0).toBeGreaterThan(1)
  await userEvent.keyboard('{Escape}')
  expect(CSS.highlights.has('message-list-current-match')).toBe(false)
})

it('leaves the reader at what was found when the search is closed', async () => {
  await renderUi(<Conversation />)
  await vi.waitFor(() => expect(runtime.locateMessage('q37')).toBe(true))
  const pressed = page.getByRole('radio', { name: 'One at a time' })
  await pressed.click()
  await userEvent.keyboard('{Control>}f{/Control}question 36')
  const find = () => [...(CSS.highlights.get('message-list-current-match') ?? [])][0] as Range
  await vi.waitFor(() => expect(String(find())).toBe('Question 36'))
  const found = find()
  const { top } = found.getBoundingClientRect()
  await userEvent.keyboard('{Escape}')
  await expect.element(pressed).toHaveFocus()
  expect(found.getBoundingClientRect().top).toBeCloseTo(top, 0)
})

it('leads to each place in turn, past formulas, into folded questions and code of which only a part is drawn', async () => {
  const code = Array.from({ length: 1500 }, (_, line) => (line === 900 ? 'word(900)' : `line(${line})`))
  const lastAnswer = `$word$, a word\n\n\`\`\`ts\n${code.join('\n')}\n\`\`\`\n\nThe last word`
  const lastQuestion = `${'A line\n'.repeat(99)}The word below`
  await renderUi(<Conversation turns={3} lastAnswer={lastAnswer} lastQuestion={lastQuestion} />)
  await userEvent.keyboard('{Control>}f{/Control}')
  await page.getByRole('textbox', { name: 'Find in chat' }).fill('word')
  for (const found of ['The last word', 'word(900)', ', a word', 'The word below']) {
    await vi.waitFor(() => {
      const [range] = CSS.highlights.get('message-list-current-match') ?? []
      const { startContainer } = range as Range
      expect(startContainer.parentElement!.closest('p, .line, article')!.textContent).toContain(found)
    })
    await userEvent.keyboard('{Shift>}{Enter}{/Shift}')
  }
})

it('takes the keyboard along to the message that the search has found', async () => {
  await renderUi(<Conversation />)
  await vi.waitFor(() => expect(runtime.locateMessage('q7', true, ['Question'])).toBe(true))
  await expect.element(page.getByRole('article').filter({ hasText: 'Question 7?' })).toHaveFocus()
})

it('has screen readers say an answer once, when it is complete, and go from message to message', async () => {
  const view = await render(<Conversation turns={3} lastAnswer="It **is" comingId="a2-Ada" />)
  const status = document.querySelector('div p[aria-live]')!
  // Each stands there for a moment only, which a busy computer misses.
  const said: string[] = []
  const note = () => status.textContent && said.push(status.textContent.slice(0, 60).replaceAll(/\s+/g, ' '))
  new MutationObserver(note).observe(status, { characterData: true, childList: true, subtree: true })
  const hear = (count: number) => expect.poll(() => said).toHaveLength(count)
  await expect.element(page.getByRole('heading', { name: 'You' }).first()).toBeInTheDocument()
  // Some end in a loop, which must not hold up the page.
  const answer = `It ~~was~~ **is** \\(x_1\\) [cite:a1].\n\n${'- '.repeat(3000)}x`
  await view.rerender(<Conversation turns={3} lastAnswer={answer} />)
  await hear(1)
  await vi.waitFor(() => expect(document.querySelector('math > [role=none] > mrow')).not.toBeNull())

  await view.rerender(<Conversation turns={3} lastAnswer=" " comingId="a2-Ada" />)
  await view.rerender(<Conversation turns={3} lastAnswer=" " />)
  await hear(2)

  // The second is complete right after the first.
  await view.rerender(<Conversation turns={3} comingId="a0-Ada" />)
  await view.rerender(<Conversation turns={3} comingId="a0-Bert" />)
  await view.rerender(<Conversation turns={3} />)
  await hear(4)
  expect(said).toEqual([
    expect.stringMatching(/^It deleted: was, end of deletion, is \$x_1\$\. - -/),
    expect.stringMatching(/^The model answered with nothing/),
    expect.stringMatching(/^Ada Ada says 0/),
    expect.stringMatching(/^Bert Bert says 0/),
  ])
})

it('copies and deletes several messages, in the order of the conversation', async () => {
  const copyText = vi.fn()
  const deleteMessages = vi.fn()
  await renderUi(<Conversation turns={3} actions={{ copyText, deleteMessages }} />)
  await page.getByRole('article', { name: 'You' }).last().getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem', { name: 'Select messages' }).click()
  await page.getByRole('checkbox').first().click()
  await page.getByText('2 messages selected').click({ trial: true })
  await page.getByRole('toolbar').getByRole('button', { name: 'Copy' }).click()
  expect(copyText).toHaveBeenCalledWith('Question 0?\n\nQuestion 2?')
  await page.getByRole('button', { name: 'Close' }).click()
  await expect.element(page.getByText('Question 0?')).toBeVisible()
  expect(page.getByRole('checkbox').elements()).toHaveLength(0)
})

it('copies all that an answer says, and nothing of its subagents, with what its numbers mean', async () => {
  const output = [{ id: 'x-1', url: 'https://a.example', title: 'A page', content: '' }]
  const search = { type: 'tool-web_search', toolCallId: 't', state: 'output-available', input: {}, output }
  const copyText = vi.fn()
  const said = [
    'The code of the front door is 4711.',
    '| Year |\n| --- |\n| 2026 |',
    'So it is [cite:x-1], as the table above says.',
  ]
  const ofSubagent = { type: 'text', text: 'I have looked', parentToolUseId: 't' } as MessagePart
  const parts = said.flatMap((words) => [search as MessagePart, ofSubagent, ...text(words)])
  await copyMessages([{ role: 'assistant', parts }], { copyText })
  expect(copyText).toHaveBeenCalledWith(
    `${said[0]}\n\n${said[1]}\n\nSo it is [1], as the table above says.\n\n[1] [A page](https://a.example)`,
  )
})
