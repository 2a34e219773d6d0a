import { expect, it, vi } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { pressLast, startApp } from '@tests/support/startApp'

import { answers, connectService, say, takeModels, untilAnswered } from '../conversation/page'

it('shows a conversation in a window of its own and gives it back', async () => {
  await using server = await startModelServer()
  await using app = await startApp()
  const { page: main } = app
  await connectService(main, server)
  await takeModels(main)
  await say(main, 'first')
  await untilAnswered(main)

  await main.locator('[data-topic]').click({ button: 'right' })
  await main.getByRole('menuitem', { name: 'Open in new window' }).click()
  const own = await app.waitForPage('/windows/subWindow/')
  await answers(own).getByText('You said: first').waitFor()
  await say(own, 'second')
  await answers(own).getByText('You said: second').waitFor()
  await answers(main).getByText('You said: second').waitFor()
  await untilAnswered(own)

  await main.getByRole('button', { name: 'New chat' }).click()
  await answers(main).first().waitFor({ state: 'detached' })
  await pressLast(own.getByRole('button', { name: 'Move back to the main window' }))
  await answers(main).getByText('You said: second').waitFor()
  await vi.waitFor(() => expect(app.pages()).toEqual([main]))
})
