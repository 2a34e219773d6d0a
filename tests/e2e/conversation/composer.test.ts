import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'

import { type ModelServer, startModelServer } from '@tests/modelServer'
import { friendly } from '@tests/modelServer/friendly'
import { askDataApi } from '@tests/support/askDataApi'
import { startApp } from '@tests/support/startApp'

import {
  answers,
  composer,
  connectService,
  questions,
  readStored,
  say,
  takeModels,
  untilAnswered,
} from './page'

const asked = ({ requests }: ModelServer) =>
  requests.flatMap(({ call }) => (call?.isStreamed ? [call.prompt] : []))
const lastRequest = ({ requests }: ModelServer) =>
  JSON.stringify(requests.findLast(({ call }) => call?.isStreamed)?.body)

/** Without a text: a picture. */
const paste = (page: Page, text: string) =>
  page.evaluate(async (pasted) => {
    const clipboardData = new DataTransfer()
    if (pasted) clipboardData.setData('text/plain', pasted)
    else {
      const canvas = new OffscreenCanvas(1, 1)
      canvas.getContext('2d')
      const type = 'image/png'
      clipboardData.items.add(new File([await canvas.convertToBlob({ type })], 'image.png', { type }))
    }
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
  }, text)

async function drop(page: Page, files: string[]): Promise<void> {
  const cdp = await page.context().newCDPSession(page)
  const { x, y } = (await composer(page).boundingBox())!
  const data = { items: [], files, dragOperationsMask: 1 }
  // As after a quick movement: the last one led into another element.
  for (const type of ['dragEnter', 'drop'] as const) {
    await cdp.send('Input.dispatchDragEvent', { type, x: x + 9, y: y + 9, data })
  }
}

it('sends what was pasted and dropped, also when the program was closed in between', async () => {
  await using server = await startModelServer({ reply: friendly })
  const today = await startApp()
  await connectService(today.page, server)
  await takeModels(today.page)
  const folder = path.join(today.folder, 'dropped')
  mkdirSync(path.join(folder, 'Plans'), { recursive: true })
  writeFileSync(path.join(folder, 'notes.md'), 'What the notes say')
  writeFileSync(path.join(folder, 'odd.bin'), new Uint8Array([0, 255, 1]))

  await paste(today.page, 's'.repeat(1500))
  await paste(today.page, 'l'.repeat(1501))
  await paste(today.page, '')
  await drop(
    today.page,
    ['notes.md', 'odd.bin', 'Plans'].map((name) => path.join(folder, name)),
  )
  await today.page.getByText('1 file was skipped').waitFor()
  for (const name of ['Pasted text', 'image.png', 'notes.md', 'Plans']) {
    await composer(today.page).getByText(name, { exact: true }).waitFor()
  }
  const isReady = () =>
    today.page.evaluate(
      () =>
        Object.values(localStorage)
          .join()
          .match(/"path":/g)?.length,
    )
  await expect.poll(isReady).toBe(3)
  await today.quit()

  await using tomorrow = await startApp({ folder: today.folder })
  await composer(tomorrow.page).getByText('Pasted text').hover()
  await tomorrow.page.getByRole('button', { name: 'Paste as text' }).waitFor()
  await tomorrow.page.keyboard.press('Enter')
  await untilAnswered(tomorrow.page)
  const request = lastRequest(server)
  for (const part of ['s'.repeat(1500), 'l'.repeat(1501), 'data:image/png', 'What the notes say', '/Plans'])
    expect(request).toContain(part)
  // What was made for the draft has gone with it.
  const readNames = async () => {
    const { items } = await readStored<{ items: { name: string }[] }>(tomorrow.page, '/files/entries')
    return items.map(({ name }) => name).toSorted()
  }
  await expect.poll(readNames).toEqual(['image', 'notes', 'pasted_text'])
  await questions(tomorrow.page).getByRole('button', { name: 'notes.md' }).click()
  await tomorrow.page.getByRole('tab', { name: 'notes.md' }).waitFor()
})

it('sends each waiting message once, in order, wherever the user is, and fills in texts and other chats', async () => {
  const ending = Promise.withResolvers<void>()
  await using server = await startModelServer({
    reply: (request) => ({
      ...friendly(request),
      ...(request.call?.prompt === 'first' && { hold: { after: 1, until: ending.promise } }),
    }),
  })
  await using app = await startApp()
  const { page } = app
  await connectService(page, server)
  await takeModels(page)
  await say(page, 'first')
  await answers(page).waitFor()
  await say(page, 'second')
  await say(page, 'third')
  await page.getByText('2 queued messages').waitFor()
  await page.keyboard.press('Control+n')
  await page.getByRole('heading', { name: 'What would you like to know?' }).waitFor()
  ending.resolve()
  await expect.poll(() => asked(server)).toEqual(['first', 'second', 'third'])

  await page.keyboard.type('Compare @')
  await page.getByRole('listbox', { name: 'Reference a chat' }).getByRole('option').waitFor()
  await page.keyboard.press('Enter')
  // Before the other conversation can have been read.
  await page.keyboard.press('Enter')
  await untilAnswered(page)
  expect(asked(server).at(-1)).toMatch(/^Compare <referenced-conversation [^]*\[user]\nthird/)

  const prompt = { title: 'Letter', content: 'Write to ${who} in ${language}!' }
  await askDataApi(page, 'POST', '/prompts', prompt)
  await page.keyboard.type('/letter')
  await page.getByRole('option', { name: 'Letter' }).waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe('who')
  await page.keyboard.type('Ann')
  await page.keyboard.press('Tab')
  const cdp = await page.context().newCDPSession(page)
  await cdp.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
  await cdp.send('Input.insertText', { text: '日本語' })
  await page.keyboard.press('Enter')
  await expect.poll(() => asked(server).at(-1)).toBe('Write to Ann in 日本語!')
  await untilAnswered(page)

  await page.keyboard.type('/context')
  await page.getByRole('option', { name: 'New context' }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'New context' }).waitFor()
  await page.keyboard.type('Who?')
  await page.keyboard.press('Enter')
  await expect.poll(() => asked(server).at(-1)).toBe('Who?')
  expect(lastRequest(server)).not.toContain('Ann')
  await untilAnswered(page)

  await page.keyboard.type('A draft')
  await questions(page).last().getByRole('button', { name: 'Edit' }).click()
  await page.keyboard.type(' Now')
  // Who looks something up elsewhere goes on with the same message.
  const edited = await page.locator('[data-topic][aria-current=page]').getAttribute('data-topic')
  await page.keyboard.press('Control+n')
  await page.getByRole('heading', { name: 'What would you like to know?' }).waitFor()
  await page.locator(`[data-topic="${edited}"]`).click()
  await page.getByRole('button', { name: 'Cancel editing' }).waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => asked(server).at(-1)).toBe('Who? Now')
  await expect.poll(() => composer(page).innerText()).toBe('A draft')
})
