import type { Message } from '@shared/data/message'
import type { Topic } from '@shared/data/topic'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'

import { type Answer, startModelServer } from '@tests/modelServer'
import { startApp } from '@tests/support/startApp'

import {
  answers,
  composer,
  connectService,
  takeModels,
  questions,
  readStored,
  say,
  untilAnswered,
} from './page'

async function readQuestions(page: Page): Promise<Message[]> {
  const [topic] = (await readStored<{ items: Topic[] }>(page, '/topics')).items
  const { items } = await readStored<{ items: { message: Message }[] }>(page, `/topics/${topic!.id}/messages`)
  return items.map(({ message }) => message).filter(({ role }) => role === 'user')
}

it('says what went wrong and what to do, and keeps the question', async () => {
  let answer: Answer = {}
  await using server = await startModelServer({
    // Titles are asked for with more than the question.
    reply: ({ call }) => (call?.prompt === 'Why?' ? answer : 'A title'),
  })
  await using app = await startApp()
  const { page } = app
  await connectService(page, server)
  await takeModels(page)
  const retry = () => answers(page).getByRole('button', { name: 'Retry' }).click()

  answer = { refuse: { status: 401 } }
  await say(page, 'Why?')
  await answers(page).getByText('The API key was refused').waitFor()
  await answers(page).getByRole('button', { name: 'Open settings' }).click()
  await page.getByRole('button', { name: /^Edit: / }).click()
  await page.getByRole('textbox', { name: 'Enter the API key' }).fill('a better key')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: /^Edit: / }).waitFor()
  await page.keyboard.press('Control+w')

  answer = { text: 'It begins well and then it ends', breakOff: { after: 4, by: 'event' } }
  await retry()
  await answers(page).getByText('It begins well and').waitFor()
  await answers(page).getByRole('button', { name: 'Retry' }).waitFor()

  answer = { silent: true }
  await retry()
  await page.getByRole('button', { name: 'Stop' }).click()
  await answers(page).getByText('Stopped').waitFor()

  answer = { text: 'Because.' }
  await answers(page).getByRole('button', { name: 'Regenerate' }).click()
  await answers(page).getByText('Because.').waitFor()
  await untilAnswered(page)
  expect(await questions(page).count()).toBe(1)
  expect(await readQuestions(page)).toHaveLength(1)
})

it('says when a service has cut an answer off, today and tomorrow, and asks for the rest', async () => {
  const replies: Record<string, Answer> = {
    'List!': { text: 'One, two, three and', finish: 'length' },
    'Continue where you left off.': { text: 'Four and five.' },
    'Tell!': { text: 'It is done with', finish: 'content-filter' },
  }
  await using server = await startModelServer({
    reply: ({ call }) => replies[call?.prompt ?? ''] ?? 'A title',
  })
  const today = await startApp()
  await connectService(today.page, server)
  await takeModels(today.page)
  await say(today.page, 'Tell!')
  await answers(today.page).getByText('because of its content rules').waitFor()
  await answers(today.page).getByRole('button', { name: 'Retry' }).waitFor()
  await untilAnswered(today.page)
  await say(today.page, 'List!')
  await answers(today.page).getByText('reached its length limit').waitFor()
  await untilAnswered(today.page)
  await today.quit()

  await using tomorrow = await startApp({ folder: today.folder })
  const { page } = tomorrow
  await answers(page).getByText('because of its content rules').waitFor()
  const goOn = answers(page).getByRole('button', { name: 'Continue' })
  await goOn.click()
  await answers(page).getByText('Four and five.').waitFor()
  expect(await goOn.count()).toBe(0)
})

it('gives a message back that could not be sent', async () => {
  await using server = await startModelServer()
  await using app = await startApp()
  const { page } = app
  await connectService(page, server)
  await takeModels(page)
  await page.evaluate(() => {
    // A notice goes after some seconds; here it stays.
    window.setTimeout = (() => 0) as unknown as typeof window.setTimeout
    const { ipcApi } = window.api
    const { request } = ipcApi
    const refusal = { ok: false, error: { code: 'INTERNAL', message: 'The disk is full' } }
    ipcApi.request = async (route, input) => (route === 'ai.stream.open' ? refusal : request(route, input))
  })
  await say(page, 'Keep me')
  await page.getByText('The message could not be sent: The disk is full').waitFor()
  expect(await composer(page).innerText()).toBe('Keep me')
})
