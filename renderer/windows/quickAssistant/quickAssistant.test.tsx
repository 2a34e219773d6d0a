import { mainProcess } from '@renderer/services/testing'

import type { IpcEvents, IpcInput } from '@shared/ipc'
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'

import { QuickAssistantWindow } from './QuickAssistantWindow'

const model = {
  id: 'mine::m',
  providerId: 'mine',
  apiModelId: 'm',
  name: 'M',
  capabilities: [],
  isEnabled: true,
}
const asked = vi.fn<(request: IpcInput<'ai.short_answer.open'>) => void>()
const translated = vi.fn<(request: IpcInput<'translate.open'>) => unknown>((request) => request)
const aborted = vi.fn()
const closed = vi.fn()
const copied = vi.fn<(text: string) => Promise<void>>(async () => {})

beforeEach(async () => {
  vi.clearAllMocks()
  mainProcess.setPreference('chat.default_model_id', 'mine::m')
  mainProcess.serve('GET', '/models/mine::m', () => model)
  mainProcess.serve('GET', '/assistants', () => ({
    items: [{ id: 'a', name: 'Ada', modelId: null }],
    total: 1,
  }))
  mainProcess.serve('GET', '/translate/languages', () => [])
  mainProcess.answer('window.get_init_data', () => null)
  mainProcess.answer('ai.short_answer.open', asked)
  mainProcess.answer('translate.open', translated)
  mainProcess.answer('ai.stream.abort', aborted)
  mainProcess.answer('quick_assistant.close', closed)
  vi.spyOn(navigator.clipboard, 'readText').mockResolvedValue(' Copied words ')
  vi.spyOn(navigator.clipboard, 'writeText').mockImplementation(copied)
  await renderUi(<QuickAssistantWindow />)
  await expect.element(page.getByText('M', { exact: true })).toBeVisible()
  mainProcess.emit('quick_assistant.shown', undefined)
  await expect.element(page.getByText('Copied words')).toBeVisible()
  await expect.element(field()).toHaveFocus()
})

const field = () => page.getByRole('textbox')
const press = (keys: string) => userEvent.keyboard(keys)
const questions = () =>
  asked.mock.calls.map(([{ messages }]) => (messages.at(-1)!.parts[0] as { text: string }).text)

function answer(topicId: string, text: string, isOver = true): void {
  const tell = (chunk: object) =>
    mainProcess.emit('ai.stream.chunk', { topicId, chunk } as IpcEvents['ai.stream.chunk'])
  tell({ type: 'text-start', id: '1' })
  tell({ type: 'text-delta', id: '1', delta: text })
  if (isOver)
    mainProcess.emit('ai.stream.done', { topicId, status: 'success' } as IpcEvents['ai.stream.done'])
}
const answerLast = (text: string, isOver?: boolean) => answer(asked.mock.lastCall![0].streamId, text, isOver)

it.each([
  ['{Enter}', 'Copied words'],
  ['{ArrowUp}{Enter}', 'Explain the following text in simple words:\n\nCopied words'],
  ['{ArrowDown}{ArrowDown}{Enter}', 'Summarize the following text:\n\nCopied words'],
  // It may be a password.
  ['Typed{Enter}', 'Typed'],
  ['{Backspace}{Enter}', undefined],
])('asks what was chosen with %s', async (keys, question) => {
  await press(keys)
  await expect.poll(questions).toEqual(question === undefined ? [] : [question])
})

it('shows the answer to a feature alone, and the whole conversation once it goes on', async () => {
  await press('{ArrowUp}{Enter}')
  await expect.poll(questions).toHaveLength(1)
  answerLast('Simple words')
  await expect.element(page.getByText('Simple words').first()).toBeVisible()
  await expect.element(page.getByText('Explain the following')).not.toBeInTheDocument()
  await page.getByText('Simple words').first().click()
  await press('Why?{Enter}')
  await expect.element(page.getByText('Why?')).toBeVisible()
  await expect.element(page.getByText('Simple words').first()).toBeVisible()
})

it('stops with Escape, then goes back to what was typed, then closes', async () => {
  await press('Typed{Enter}')
  await expect.poll(questions).toHaveLength(1)
  answerLast('Half', false)
  await expect.element(page.getByText('Half')).toBeVisible()
  await press('{Escape}')
  await expect.poll(() => aborted.mock.calls).toHaveLength(1)
  await expect.element(page.getByText('Half')).toBeVisible()
  await press('{Escape}')
  await expect.element(field()).toHaveValue('Typed')
  await press('Next')
  await expect.element(field()).toHaveValue('Next')
  expect(closed).not.toHaveBeenCalled()
  await press('{Escape}')
  await expect.poll(() => closed.mock.calls).toHaveLength(1)
})

it('copies a translation with the key C alone, outside of text fields, once there is one', async () => {
  await press('{ArrowDown}{Enter}')
  await expect.poll(() => translated.mock.calls).toHaveLength(1)
  expect(translated.mock.lastCall![0].text).toBe('Copied words')
  ;(document.activeElement as HTMLElement).blur()
  await press('c')
  answer(translated.mock.lastCall![0].streamId, 'Kopierte Worte')
  await expect.element(page.getByRole('button', { name: 'Copy' })).toBeVisible()
  await expect.element(field()).toHaveFocus()
  await press('c')
  await expect.element(field()).toHaveValue('c')
  ;(document.activeElement as HTMLElement).blur()
  await press('{Control>}c{/Control}')
  expect(copied).not.toHaveBeenCalled()
  await press('c')
  await expect.poll(() => copied.mock.calls).toEqual([['Kopierte Worte']])
})

it('ends what it does and forgets all of it when it is hidden', async () => {
  await press('Typed{Enter}')
  await expect.poll(questions).toHaveLength(1)
  answerLast('Half', false)
  await expect.element(page.getByText('Half')).toBeVisible()
  mainProcess.emit('window.hidden', undefined)
  await expect.poll(() => aborted.mock.calls).toHaveLength(1)
  await expect.element(page.getByText('Half')).not.toBeInTheDocument()
  await expect.element(field()).toHaveValue('')
  // A blinking caret would keep the hidden page at work.
  await expect.element(field()).not.toHaveFocus()
})

it('offers what was copied also when it is opened right after it went', async () => {
  mainProcess.emit('window.hidden', undefined)
  mainProcess.emit('quick_assistant.shown', undefined)
  await expect.element(page.getByText('Copied words')).toBeVisible()
})
