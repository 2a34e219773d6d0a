import { expect, it } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { friendly } from '@tests/modelServer/friendly'
import { startApp } from '@tests/support/startApp'

import { answers, composer, connectService, takeModels, questions, say, untilAnswered } from './page'

it('leads from the first start to a conversation that is there tomorrow', async () => {
  // So many that only the newest are proposed, and as services list them: in any order.
  const older = [
    'gpt-3.5-turbo',
    'gpt-4',
    'gpt-4-turbo',
    'gpt-4o',
    'gpt-4o-mini',
    'gpt-4.1',
    'o1',
    'o3',
    'o3-mini',
  ]
  await using server = await startModelServer({ keys: ['right'], models: [...older, 'gpt-5', 'gpt-5-mini'] })
  const today = await startApp()
  const { page } = today

  // Who first looks around is led back as soon as a model is needed.
  await page.getByRole('button', { name: 'Set up later' }).click()
  await page.getByRole('button', { name: 'Notes', exact: true }).click()
  await page.getByRole('button', { name: 'Chats', exact: true }).click()
  await say(page, 'hi')
  await page.getByRole('button', { name: 'Connect a service' }).click()
  await connectService(page, server, 'wrong')
  await page.getByText('This API key was refused').waitFor()
  await page.keyboard.type('right')
  await page.keyboard.press('Enter')
  await takeModels(page)

  // What was written is still there, and nothing has to be clicked before it is sent.
  await expect.poll(() => composer(page).innerText()).toBe('hi')
  await page.keyboard.press('Enter')
  await answers(page).getByText('You said: hi').waitFor()
  await untilAnswered(page)

  await questions(page).getByRole('button', { name: 'Edit' }).click()
  await page.keyboard.type(' there')
  await page.keyboard.press('Enter')
  await answers(page).getByText('You said: hi there').waitFor()
  await untilAnswered(page)
  server.next('Another answer')
  await answers(page).getByRole('button', { name: 'Regenerate' }).click()
  await answers(page).getByText('Another answer').waitFor()
  await untilAnswered(page)
  await answers(page).getByRole('button', { name: 'Previous' }).click()
  await answers(page).getByText('You said: hi there').waitFor()
  await questions(page).getByRole('button', { name: 'Previous' }).click()
  await answers(page).getByText('You said: hi', { exact: true }).waitFor()

  await page.locator('[data-topic][aria-current=page]').dblclick()
  await page.keyboard.type('Greetings')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Control+n')
  await page.getByRole('heading', { name: 'What would you like to know?' }).waitFor()
  const neverEnds = { after: 100, until: new Promise<void>(() => {}) }
  server.reply = (request) => ({
    ...friendly(request),
    ...(request.call?.prompt === 'long' && { hold: neverEnds }),
  })
  await say(page, 'long')
  await answers(page).getByText('Paragraph 1').waitFor()
  await page.keyboard.press('Escape')
  await untilAnswered(page)
  expect(await answers(page).innerText()).not.toContain('Paragraph 40')
  // Many open everything with a double click. Only what is open already gets a new name by it.
  await page.getByRole('treeitem', { name: 'Greetings', exact: true }).dblclick()
  await answers(page).getByText('You said: hi', { exact: true }).waitFor()
  // The page notes a moment later where its reader is.
  const place = await page.locator('[data-topic][aria-current=page]').getAttribute('data-topic')
  await expect.poll(() => page.evaluate(() => localStorage.getItem('zentri.cache.persist'))).toContain(place)
  await page.keyboard.type('And then')
  expect(await composer(page).innerText()).toBe('And then')
  await today.quit()

  await using tomorrow = await startApp({ folder: today.folder })
  await answers(tomorrow.page).getByText('You said: hi', { exact: true }).waitFor()
  expect(await tomorrow.page.locator('[data-topic][aria-current=page]').innerText()).toBe('Greetings')
  await tomorrow.page.keyboard.type(' what?')
  expect(await composer(tomorrow.page).innerText()).toBe('And then what?')

  // Nobody knows what the model costs; the way there ends at its own fields.
  await tomorrow.page.getByRole('button', { name: 'Settings' }).click()
  await tomorrow.page.getByText('Usage', { exact: true }).click()
  await tomorrow.page.getByRole('button', { name: /no price/ }).click()
  await tomorrow.page.getByRole('menuitem').click()
  await tomorrow.page.getByRole('dialog', { name: 'Edit model' }).waitFor()
})
