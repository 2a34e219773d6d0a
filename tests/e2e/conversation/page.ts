import type { Page } from 'playwright-core'

import type { ModelServer } from '@tests/modelServer'
import { askDataApi } from '@tests/support/askDataApi'

/** What a person does on the page, as the tests of this folder say it. */

export async function connectService(page: Page, { url }: ModelServer, key = 'any key'): Promise<void> {
  await page.getByRole('button', { name: 'Another service' }).click()
  await page.getByLabel('Name').fill('Mine')
  await page.getByLabel('Address').fill(url)
  await page.getByLabel('API key', { exact: true }).fill(key)
  await page.keyboard.press('Enter')
}

/** The server offers few models, so all are taken; the newest one answers. */
export async function takeModels(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Start chatting' }).click()
  await composer(page).waitFor()
}

export const composer = (page: Page) => page.getByRole('textbox', { name: 'Type a message' })

export async function say(page: Page, text: string): Promise<void> {
  await composer(page).fill(text)
  await page.keyboard.press('Enter')
}

export const answers = (page: Page) => page.getByRole('article', { name: 'GPT-5' })
export const questions = (page: Page) => page.getByRole('article', { name: 'You' })

/** Resolves when the last answer is complete and the next question can be asked. */
export const untilAnswered = (page: Page) =>
  answers(page).last().getByRole('button', { name: 'Regenerate' }).waitFor()

export const readStored = <Answer>(page: Page, path: string): Promise<Answer> => askDataApi(page, 'GET', path)
