import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'

import { findBrowser } from '../../browser/findBrowser'
import { Emitter } from '../../emitter'
import type { AppWindow, WindowEvents, WindowOptions } from '../../types'
import { dialogs } from './index'

let browser: Browser
let opened = Promise.withResolvers<Page>()
let folder: string

/** The dialogs' pages in a plain browser, so that the tests can press real keys in them. */
function createWindow(options: WindowOptions): AppWindow {
  const events = new Emitter<WindowEvents>()
  const ready = browser.newPage()
  let isGone = false
  let size = { width: 0, height: 0 }
  const window = {
    on: events.on.bind(events),
    once: events.once.bind(events),
    isDestroyed: () => isGone,
    destroy: () => void ready.then((page) => page.close()),
    setBounds: ({ width = 0, height = 0 }) => (size = { width, height }),
    show: async () => {
      const page = await ready
      await page.setViewportSize(size)
      opened.resolve(page)
    },
    focus: () => {},
    page: {
      loadURL: async (url: string) => void (await (await ready).goto(url)),
      executeScript: async (source: string) => (await ready).evaluate(source),
    },
  }
  void ready.then((page) =>
    page.on('close', () => {
      isGone = true
      events.emit('closed', undefined)
    }),
  )
  expect(options.show).toBe(false)
  return window as unknown as AppWindow
}

vi.mock('../../windows/index', () => ({ createWindow }))

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findBrowser()!, args: ['--no-sandbox'] })
})
afterAll(() => browser.close())

beforeEach(() => {
  opened = Promise.withResolvers()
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

async function press(...keys: string[]): Promise<void> {
  const page = await opened.promise
  for (const key of keys) {
    await page.keyboard.press(key).catch((error) => {
      if (!page.isClosed()) throw error // The dialog went before the key came up again.
    })
  }
}

const box = { message: 'Continue?', buttons: ['Yes', 'No', 'Exit'], defaultId: 1, cancelId: 2 }

it.each([
  ['Enter takes the default button', ['Enter'], 1],
  ['an arrow moves to the next button', ['ArrowLeft', 'Enter'], 0],
  ['Escape cancels', ['Escape'], 2],
])('message box: %s', async (_case, keys, response) => {
  const answer = dialogs.showMessageBox(box)
  await press(...keys)
  expect(await answer).toEqual({ response })
})

it('answers with the cancel button when the box is closed, in the words of the application', async () => {
  dialogs.setTexts({ ok: 'Gut' })
  const answer = dialogs.showMessageBox({ message: '<b>Plain</b>' })
  const page = await opened.promise
  expect(await page.getByRole('button').allTextContents()).toEqual(['Gut'])
  expect(await page.getByRole('heading').textContent()).toBe('<b>Plain</b>')
  await page.close()
  expect(await answer).toEqual({ response: 0 })

  opened = Promise.withResolvers()
  const closed = dialogs.showMessageBox(box)
  await (await opened.promise).close()
  expect(await closed).toEqual({ response: 2 })
})

it('opens a file by typing the beginning of its name', async () => {
  const answer = dialogs.showOpenDialog({
    defaultPath: folder,
    properties: ['openFile', 'multiSelections'],
    filters: [{ name: 'Texts', extensions: ['txt'] }],
  })
  const page = await opened.promise
  await press('l', 'Enter')
  await page.getByRole('option', { name: 'anna.txt' }).waitFor()
  const names = await page.getByRole('option').locator('.name').allTextContents()
  expect(names).toEqual(['anna.txt', 'bert.txt'])
  await press('b', 'Shift+ArrowUp', 'Enter')
  const letters = path.join(folder, 'letters')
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
  const page = await opened.promise
  await press('Control+Shift+N')
  await page.keyboard.type('drafts')
  await press('Enter')
  await page.getByRole('button', { name: 'drafts' }).waitFor()
  await press('Enter')
  expect(await answer).toEqual({ canceled: false, filePaths: [path.join(folder, 'drafts')] })
})

it('asks before a saved file replaces another one', async () => {
  const answer = dialogs.showSaveDialog({
    defaultPath: path.join(folder, 'draft.md'),
    filters: [{ name: 'Markdown', extensions: ['md'] }],
  })
  const page = await opened.promise
  await page.keyboard.type('notes')
  await press('Enter')
  await page.getByRole('heading', { name: '“notes.md” already exists. Replace it?' }).waitFor()
  await press('Enter')
  await page.getByLabel('Name').fill('letters/other')
  await press('Enter')
  expect(await answer).toEqual({ canceled: false, filePath: path.join(folder, 'letters/other.md') })

  opened = Promise.withResolvers()
  const again = dialogs.showSaveDialog({ defaultPath: path.join(folder, 'notes.md') })
  await press('Enter')
  await (await opened.promise).getByRole('button', { name: 'Replace' }).click()
  expect(await again).toEqual({ canceled: false, filePath: path.join(folder, 'notes.md') })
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
