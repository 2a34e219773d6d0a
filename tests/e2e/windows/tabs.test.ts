import type { Page } from 'playwright-core'
import { expect, it, vi } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { pressLast, startApp } from '@tests/support/startApp'

import { composer, connectService, say, takeModels, untilAnswered } from '../conversation/page'

/** Not those of a page. */
const titles = (page: Page) => page.locator('[role=tab][data-tab-id]').allInnerTexts()
const idOf = (page: Page, name: string) => page.getByRole('tab', { name }).getAttribute('data-tab-id')

it('keeps tabs over a restart, and one that had a window of its own for a while', async () => {
  await using server = await startModelServer()
  const first = await startApp()
  const { page } = first
  await connectService(page, server)
  await takeModels(page)
  await say(page, 'Winter readings')
  await untilAnswered(page)
  await composer(page).fill('half a sentence')

  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'New tab' }).click()
  await vi.waitFor(async () =>
    expect(await titles(page)).toEqual(['Winter readings', 'Settings', 'Launchpad']),
  )
  const id = await idOf(page, 'Winter readings')
  await page.getByRole('tab', { name: 'Winter readings' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in new window' }).click()
  const own = await first.waitForPage('/windows/subWindow/')
  await own.getByText('You said: Winter readings').first().waitFor()
  await vi.waitFor(async () => expect(await titles(page)).toEqual(['Settings', 'Launchpad']))
  await pressLast(own.getByRole('button', { name: 'Move back to the main window' }))
  await page.getByText('You said: Winter readings').first().waitFor()
  expect([await titles(page), await idOf(page, 'Winter readings')]).toEqual([
    ['Settings', 'Launchpad', 'Winter readings'],
    id,
  ])
  await page.getByRole('tab', { name: 'Settings' }).click()
  await first.quit()

  await using second = await startApp({ folder: first.folder })
  await second.page.getByRole('tab', { name: 'Settings', selected: true }).waitFor()
  expect(await titles(second.page)).toEqual(['Settings', 'Launchpad', 'Winter readings'])
  await second.page.getByRole('tab', { name: 'Winter readings' }).click()
  await second.page.getByText('You said: Winter readings').first().waitFor()
  expect(await composer(second.page).innerText()).toBe('half a sentence')
})
