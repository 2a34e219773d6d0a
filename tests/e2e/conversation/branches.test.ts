import { expect, it } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { startApp } from '@tests/support/startApp'

import { answers, connectService, questions, say, takeModels, untilAnswered } from './page'

it('says that a branch has begun, and leads into it, out of it and back', async () => {
  await using server = await startModelServer()
  await using app = await startApp()
  const { page } = app
  await connectService(page, server)
  await takeModels(page)
  for (const text of ['One', 'Two']) {
    await say(page, text)
    await answers(page).getByText(`You said: ${text}`).waitFor()
    await untilAnswered(page)
  }
  const branchOff = async () => {
    await answers(page).first().hover()
    await answers(page).first().getByRole('button', { name: 'More' }).click()
    await page.getByRole('menuitem', { name: 'New branch' }).click()
    await page.getByRole('status', { name: 'New branch' }).waitFor()
  }
  const expectQuestions = (...texts: string[]) =>
    expect.poll(() => questions(page).locator('p').allInnerTexts()).toEqual(texts)

  await branchOff()
  await expectQuestions('One')
  await page.getByRole('button', { name: 'Discard the new branch' }).click()
  await expectQuestions('One', 'Two')

  await branchOff()
  await page.getByRole('button', { name: 'Branches' }).last().click()
  const map = page.getByRole('group', { name: 'Branches' })
  await map.getByRole('button', { name: 'You, Two' }).press('Enter')
  await expectQuestions('One', 'Two')
  await map.getByRole('button', { name: 'Waiting for your message' }).press('Enter')
  await expectQuestions('One')
  // The place to write has the focus, and nothing complains that there is no message to show.
  await page.keyboard.type('Three')
  await page.keyboard.press('Enter')
  await answers(page).getByText('You said: Three').waitFor()
  await expectQuestions('One', 'Three')
  expect(await page.getByText('This message no longer exists').count()).toBe(0)

  // A version goes with what hangs on it; the others stay in sight.
  await questions(page).last().getByRole('button', { name: 'Edit' }).click()
  await page.keyboard.type(' times')
  await page.keyboard.press('Enter')
  await answers(page).getByText('You said: Three times').waitFor()
  await untilAnswered(page)
  await questions(page).last().getByRole('button', { name: 'Previous' }).click()
  await expectQuestions('One', 'Three')
  await questions(page).last().getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  await expectQuestions('One', 'Three times')
  await answers(page).getByText('You said: Three times').waitFor()
})
