import { globSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { expect, it } from 'vitest'

import { askDataApi } from '@tests/support/askDataApi'
import { makeOldProfile, SECRET } from '@tests/support/oldProfile/oldProfile'
import { hasBrowser, startApp } from '@tests/support/startApp'

/** Where a file below the folder holds the word in the clear, in either way that browsers and databases write texts. */
function findWord(folder: string, word: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.join(entry.parentPath, entry.name))
    .filter((file) => {
      const content = readFileSync(file)
      return content.includes(word) || content.includes(word, 0, 'utf16le')
    })
}

it('takes over what the earlier generation has left, and leaves no key of it behind', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-old-'))
  const userData = path.join(folder, 'userData')
  await makeOldProfile(userData)
  const first = await startApp({ folder, waitForWindow: '/windows/migration/' })
  const { page } = first
  await page.getByRole('button', { name: 'Take over my data' }).click()
  await page.getByRole('heading', { name: 'Your data is here' }).waitFor()
  await page.getByText('settings: odd').waitFor() // The browser had it, but could not hand it over.
  await first.quit()
  await expect.poll(() => hasBrowser(folder)).toBe(false) // On its way out it still renames and removes files.
  const found = findWord(userData, SECRET).map((file) => path.relative(userData, file))
  expect(found.filter((file) => /^Browser|zentri-studio/.test(file))).toEqual([])
  expect(found).toContain('Data/agents.db') // The old data stay as they are.
  expect(readdirSync(path.join(userData, 'Data')).join()).not.toContain('migrating')

  await using second = await startApp({ folder })
  await second.page.getByText('Night trains').first().click()
  await second.page.getByText('Nightjet 491 does.').waitFor()
  // The search leads to versions of an answer that are not shown, too.
  await second.page.getByRole('button', { name: 'Chats und Assistenten durchsuchen' }).click()
  await second.page.getByPlaceholder('Chats, Sitzungen').fill('sleeper')
  await second.page.getByText('The sleeper from Hamburg.').click()
  await second.page.getByRole('main').getByText('The sleeper from Hamburg.').waitFor()
  const { apiKeys } = await askDataApi<{ apiKeys: unknown[] }>(second.page, 'GET', '/providers/zhipu')
  expect(apiKeys).toHaveLength(2)
  const prompts = await askDataApi<{ title: string }[]>(second.page, 'GET', '/prompts')
  expect(prompts.map(({ title }) => title)).toEqual(['Shorter', 'Thanks'])
})

it('says first what can not be read, and forgets nothing when the person would rather mend it', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-old-'))
  const userData = path.join(folder, 'userData')
  await makeOldProfile(userData)
  const manifest = globSync('IndexedDB/*/MANIFEST-*', { cwd: userData })[0]!
  const whole = readFileSync(path.join(userData, manifest))
  writeFileSync(path.join(userData, manifest), 'noise')
  await using app = await startApp({ folder, waitForWindow: '/windows/migration/' })
  const { page } = app
  await page.getByRole('button', { name: 'Take over my data' }).click()
  await page.getByText('cannot be read: Chats, Files, Translations').waitFor()
  expect(readdirSync(path.join(userData, 'Data'))).not.toContain('zentri-studio.sqlite')

  writeFileSync(path.join(userData, manifest), whole)
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByRole('heading', { name: 'Your data is here' }).waitFor()
  expect(await page.getByText('Do not clear the old data away').count()).toBe(0)
})
