import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { chromium, type Browser, type Page } from 'playwright-core'
import { afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'

import { profile, startRuntime } from '../../fixtures/runtime'
import { createWindow } from '../../windows/index'
import { dialogs } from './index'

let folder: string
let browser: Browser

beforeAll(async () => {
  const endRuntime = await startRuntime({ debugPort: 0 })
  // The browser writes it when it has time.
  const port = await vi.waitFor(
    () => /^\d+/.exec(readFileSync(path.join(profile, 'DevToolsActivePort'), 'utf8'))![0],
  )
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  return async () => {
    await browser.close()
    await endRuntime()
  }
})

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'dialogs-test-'))
  mkdirSync(path.join(folder, 'letters'))
  for (const name of [
    'letters/anna.txt',
    'letters/bert.txt',
    'letters/.hidden.txt',
    'letters/photo.png',
    'notes.md',
  ]) {
    writeFileSync(path.join(folder, name), name)
  }
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const seen = new Set<Page>()

async function newPage(): Promise<Page> {
  const find = () =>
    browser
      .contexts()[0]!
      .pages()
      .find((page) => !seen.has(page))
  const page = await vi.waitUntil(find)
  seen.add(page)
  return page
}

/** The page of the dialog that was just asked for, ready for keys. */
async function openedPage(): Promise<Page> {
  const page = await newPage()
  await page.waitForFunction(() => document.activeElement !== document.body)
  return page
}

async function press(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await unlessGone(page, page.keyboard.press(key))
}

/** The dialog may go before the key or the button of the mouse comes up again. */
const unlessGone = (page: Page, action: Promise<void>) =>
  action.catch((error) => {
    if (!page.isClosed()) throw error
  })

const box = { message: 'Continue?', buttons: ['Yes', 'No', 'Exit'], defaultId: 1, cancelId: 2 }

it.each([
  ['Enter takes the default button', ['Enter'], 1],
  ['an arrow moves to the next button', ['ArrowLeft', 'Enter'], 0],
  ['Escape cancels', ['Escape'], 2],
])('message box: %s', async (_case, keys, response) => {
  const answer = dialogs.showMessageBox(box)
  await press(await openedPage(), ...keys)
  expect(await answer).toEqual({ response })
})

it('answers with the cancel button when the box is closed, in the words of the application', async () => {
  dialogs.setTexts(() => ({ ok: 'Gut' }))
  const answer = dialogs.showMessageBox({ message: '<b>Plain</b>' })
  const page = await openedPage()
  expect(await page.getByRole('button').allTextContents()).toEqual(['Gut'])
  expect(await page.getByRole('heading').textContent()).toBe('<b>Plain</b>')
  await page.close()
  expect(await answer).toEqual({ response: 0 })

  const closed = dialogs.showMessageBox(box)
  await (await openedPage()).close()
  expect(await closed).toEqual({ response: 2 })
})

it('opens a file by typing the beginning of its name', async () => {
  const answer = dialogs.showOpenDialog({
    defaultPath: folder,
    properties: ['openFile', 'multiSelections'],
    filters: [{ name: 'Texts', extensions: ['txt'] }],
  })
  const page = await openedPage()
  await press(page, 'l', 'Enter')
  await page.getByRole('option', { name: 'anna.txt' }).waitFor()
  const names = await page.getByRole('option').locator('.name').allTextContents()
  expect(names).toEqual(['anna.txt', 'bert.txt'])
  const letters = path.join(folder, 'letters')
  writeFileSync(path.join(letters, 'new.txt'), '')
  await press(page, 'F5')
  await page.getByRole('option', { name: 'new.txt' }).waitFor()
  await press(page, 'b', 'Shift+ArrowUp', 'Enter')
  expect(await answer).toEqual({
    canceled: false,
    filePaths: [path.join(letters, 'anna.txt'), path.join(letters, 'bert.txt')],
  })
})

it('chooses the folder that is open, also a new one', async () => {
  const answer = dialogs.showOpenDialog({
    defaultPath: folder,
    properties: ['openDirectory', 'createDirectory'],
  })
  const page = await openedPage()
  await press(page, 'Control+Shift+N')
  await page.keyboard.type('drafts')
  await press(page, 'Enter')
  await page.getByRole('button', { name: 'drafts' }).waitFor()
  await press(page, 'Enter')
  expect(await answer).toEqual({ canceled: false, filePaths: [path.join(folder, 'drafts')] })
})

it('lets nobody choose twice at the same time in one window, and shows the first dialog again', async () => {
  const [parent, other] = [createWindow({ show: false }), createWindow({ show: false })]
  onTestFinished(() => [parent, other].forEach((window) => window.destroy()))
  await newPage()
  await newPage()
  const options = { defaultPath: folder, properties: ['openDirectory' as const] }
  const answer = dialogs.showOpenDialog(options, parent)
  expect(await dialogs.showOpenDialog(options, parent)).toEqual({ canceled: true, filePaths: [] })
  const page = await openedPage()
  await vi.waitFor(async () => {
    other.focus()
    await dialogs.showOpenDialog(options, parent)
    expect(other.isFocused()).toBe(false)
  })
  await press(page, 'Enter')
  expect(await answer).toEqual({ canceled: false, filePaths: [folder] })
})

it('asks before a saved file replaces another one', async () => {
  const answer = dialogs.showSaveDialog({
    defaultPath: path.join(folder, 'draft.md'),
    filters: [{ name: 'Markdown', extensions: ['md'] }],
  })
  const page = await openedPage()
  await page.keyboard.type('notes')
  await press(page, 'Enter')
  await page.getByRole('heading', { name: '“notes.md” already exists. Replace it?' }).waitFor()
  await press(page, 'Enter')
  await page.getByLabel('Name').fill('letters/other')
  await press(page, 'Enter')
  expect(await answer).toEqual({ canceled: false, filePath: path.join(folder, 'letters/other.md') })

  const again = dialogs.showSaveDialog({ defaultPath: path.join(folder, 'notes.md') })
  const nextPage = await openedPage()
  await press(nextPage, 'Enter')
  await unlessGone(nextPage, nextPage.getByRole('button', { name: 'Replace' }).click())
  expect(await again).toEqual({ canceled: false, filePath: path.join(folder, 'notes.md') })

  // Not everybody has a folder for downloads.
  const elsewhere = dialogs.showSaveDialog({ defaultPath: path.join(folder, 'Downloads/report.zip') })
  await press(await openedPage(), 'Enter')
  expect(await elsewhere).toEqual({ canceled: false, filePath: path.join(folder, 'report.zip') })
})

it('takes prepared answers instead of opening a window', async () => {
  for (const answer of [1, null, ['/a'], null]) dialogs.answerNext(answer)
  expect([
    await dialogs.showMessageBox(box),
    await dialogs.showMessageBox(box),
    await dialogs.showOpenDialog({}),
    await dialogs.showSaveDialog({}),
  ]).toEqual([{ response: 1 }, { response: 2 }, { canceled: false, filePaths: ['/a'] }, { canceled: true }])
})
