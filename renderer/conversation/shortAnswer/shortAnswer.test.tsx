import { mainProcess } from '@renderer/services/testing'

import type { IpcEvents, IpcInput } from '@shared/ipc'
import type { ChatChunk } from '@shared/ai/chat'
import { beforeEach, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'

import '@renderer/components/kit/testing'

import { finalizeLiveMessages, ShortMessages, useShortConversation } from '.'

type Request = IpcInput<'ai.short_answer.open'>
const opened = vi.fn<(request: Request) => void>()
const aborted = vi.fn<(stream: { topicId: string }) => void>()
beforeEach(() => {
  opened.mockClear()
  aborted.mockClear()
  mainProcess.answer('ai.short_answer.open', opened)
  mainProcess.answer('ai.stream.abort', aborted)
})

function Conversation() {
  const { messages, isLoading, hasOutput, ask, askAgain, stop, clear } = useShortConversation()
  return (
    <>
      <button onClick={() => void ask({ prompt: 'Explain:', text: 'Tides' })}>Ask</button>
      <button onClick={stop}>Stop</button>
      <button onClick={clear}>Clear</button>
      <output>{isLoading ? 'loading' : 'idle'}</output>
      <ShortMessages messages={messages} isLoading={isLoading} hasOutput={hasOutput} onRetry={askAgain} />
    </>
  )
}

const latest = () => opened.mock.lastCall![0]
const say = (chunk: ChatChunk) =>
  mainProcess.emit('ai.stream.chunk', { topicId: latest().streamId, chunk } as IpcEvents['ai.stream.chunk'])
const sayText = (id: string, delta: string) => {
  say({ type: 'text-start', id })
  say({ type: 'text-delta', id, delta })
}
const end = () => {
  const payload = { topicId: latest().streamId, status: 'success' }
  mainProcess.emit('ai.stream.done', payload as IpcEvents['ai.stream.done'])
}

it('answers questions one after the other, each with all that was said', async () => {
  const screen = await render(<Conversation />)
  const spoken = document.querySelector('div p[aria-live]')!
  await screen.getByText('Ask').click()
  sayText('1', 'The moon pulls.')
  await expect.element(screen.getByText('The moon pulls.')).toBeVisible()
  expect(spoken.textContent).toBe('')
  end()
  await expect.element(spoken).toHaveTextContent('The moon pulls.')
  await expect.element(spoken).toBeEmptyDOMElement()
  await screen.getByText('Ask').click()
  const said = latest().messages.map(({ role, parts }) => [role, (parts[0] as { text: string }).text])
  expect(said).toEqual([
    ['user', 'Explain:\n\nTides'],
    ['assistant', 'The moon pulls.'],
    ['user', 'Explain:\n\nTides'],
  ])
})

it.each(['Stop', 'Clear', 'leaving'])('ends the answer on its way with %s', async (way) => {
  const screen = await render(<Conversation />)
  await screen.getByText('Ask').click()
  sayText('1', 'The moon')
  await expect.element(screen.getByText('The moon')).toBeVisible()
  if (way === 'leaving') await screen.unmount()
  else await screen.getByText(way).click()
  expect(aborted).toHaveBeenCalledExactlyOnceWith({ topicId: latest().streamId })
  if (way === 'Stop') await expect.element(screen.getByText('The moon')).toBeVisible()
  else await expect.element(screen.getByText('The moon')).not.toBeInTheDocument()
})

it('shows why there is no answer, and asks again', async () => {
  const screen = await render(<Conversation />)
  await screen.getByText('Ask').click()
  const error = { name: 'Error', message: 'The service has gone fishing', stack: null }
  const payload = { topicId: latest().streamId, error }
  mainProcess.emit('ai.stream.error', payload as IpcEvents['ai.stream.error'])
  await expect.element(screen.getByText('The service has gone fishing')).toBeVisible()
  await expect.element(screen.getByText('idle')).toBeVisible()

  await screen.getByRole('button', { name: 'Retry' }).click()
  await vi.waitFor(() => expect(opened).toHaveBeenCalledTimes(2))
  expect(latest().messages).toMatchObject([{ role: 'user', parts: [{ text: 'Explain:\n\nTides' }] }])
  sayText('1', 'The moon pulls.')
  await expect.element(screen.getByText('The moon pulls.')).toBeVisible()
  await expect.element(screen.getByText('The service has gone fishing')).not.toBeInTheDocument()
})

it('closes thoughts that were broken off, and leaves all others alone', () => {
  const thought = (meta: object, state: 'streaming' | 'done' = 'streaming') => ({
    parts: [{ type: 'reasoning' as const, text: 'Hm', state, providerMetadata: { zentri: meta } }],
  })
  const finished = thought({ startedAt: 1, thinkingMs: 5 }, 'done')
  const [done, timed, untimed, kept] = finalizeLiveMessages([
    finished,
    thought({ startedAt: Date.now() - 2000 }),
    thought({}),
    thought({ startedAt: 1, thinkingMs: 7 }),
  ] as never[]) as ReturnType<typeof thought>[]
  expect(done).toBe(finished)
  expect(timed!.parts[0]).toMatchObject({ state: 'done' })
  const { thinkingMs } = timed!.parts[0]!.providerMetadata.zentri as { thinkingMs: number }
  expect(thinkingMs).toBeGreaterThanOrEqual(2000)
  expect(untimed!.parts[0]).toMatchObject({ state: 'done', providerMetadata: { zentri: {} } })
  expect(kept!.parts[0]).toMatchObject({ providerMetadata: { zentri: { thinkingMs: 7 } } })
})
