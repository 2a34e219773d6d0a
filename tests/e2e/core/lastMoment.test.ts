import { setTimeout as delay } from 'node:timers/promises'

import { expect, it } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { askDataApi } from '@tests/support/askDataApi'
import { isAlive, lastProcess, startApp, type StartedApp } from '@tests/support/startApp'

import { composer, connectService, takeModels } from '../conversation/page'

/** Types a name, and waits for nothing. */
async function rename({ page }: StartedApp, name: string): Promise<void> {
  await page.getByRole('button', { name: /^Assistant: / }).click()
  await page.getByRole('button', { name: 'Edit assistant' }).click()
  await page.getByRole('dialog').getByLabel('Name').first().fill(name)
}

async function readNames({ page }: StartedApp): Promise<string[]> {
  const { items } = await askDataApi<{ items: { name: string }[] }>(page, 'GET', '/assistants')
  return items.map(({ name }) => name)
}

async function endRestarted(app: StartedApp): Promise<void> {
  await expect.poll(() => lastProcess(app)).not.toBe(app.pid)
  const next = lastProcess(app)
  process.kill(next, 'SIGTERM')
  while (isAlive(next)) await delay(50)
}

it('has what was typed in its last moment, whoever ends it', async () => {
  await using server = await startModelServer()
  const first = await startApp()
  await connectService(first.page, server)
  await takeModels(first.page)
  await rename(first, 'Before the signal')
  await first.quit()

  const second = await startApp({ folder: first.folder })
  expect(await readNames(second)).toEqual(['Before the signal'])
  await composer(second.page).fill('Half a thought')
  await rename(second, 'Before the restart')
  await second.page.evaluate(() => void window.api.application.relaunch())
  await second.ended
  await endRestarted(second)

  await using third = await startApp({ folder: first.folder })
  expect(await readNames(third)).toEqual(['Before the restart'])
  await expect.poll(() => composer(third.page).innerText()).toBe('Half a thought')
})
