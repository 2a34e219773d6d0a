import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import mammoth from 'mammoth'
import { extractImages, extractLinks, extractText } from 'unpdf'
import { expect, it, onTestFinished } from 'vitest'

import { startApp } from '@tests/support/startApp'

const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAAFklEQVR4nGP8z8DAwMDAxMDAwMDAAAANHQEDasKb6QAAAABJRU5ErkJggg=='

it('makes a PDF and a Word document of a text, with all that is in it', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'export-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const [picture, pdf, word] = ['a.png', 'out.pdf', 'out.docx'].map((name) => path.join(folder, name)) as [
    string,
    string,
    string,
  ]
  writeFileSync(picture, Buffer.from(PICTURE, 'base64'))
  /** What lies in the public web, and on the same machine what doesn't. */
  const asked: string[] = []
  const proxy = http.createServer(({ url = '' }, response) => {
    asked.push(url)
    response.end(Buffer.from(PICTURE, 'base64'))
  })
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void proxy.close())
  const here = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
  const markdown = [
    '![From the web](http://pictures.example.com/web.png)',
    `![Of a device at home](${here}/camera.png)`,
    'A [**bold** place](https://example.com/there).',
    `![Picture](${pathToFileURL(picture).href})`,
    '| Name | 数量 |\n| --- | --- |\n| Apples | три 🍎 |\n| Pears | 三 |',
    // Beside each other these words fit only if they are small.
    `|${' Temperature |'.repeat(7)}\n|${' - |'.repeat(7)}`,
  ].join('\n\n')

  await using app = await startApp({ env: { DIALOG_ANSWERS: JSON.stringify([[pdf], [word], null]) } })
  const preferences = { 'app.proxy.mode': 'custom', 'app.proxy.url': here } as const
  await app.page.evaluate((values) => window.api.preference.setMultiple(values), preferences)
  const answers = await app.page.evaluate(async (text) => {
    const ask = (route: string, input: object) => window.api.ipcApi.request(route, input)
    return [
      await ask('export.pdf.from_markdown', { title: 'Fruit <3', markdown: text }),
      await ask('export.word.from_markdown', { fileName: 'Fruit', markdown: text }),
      await ask('export.pdf.from_markdown', { title: 'Fruit', markdown: text }),
    ]
  }, markdown)
  expect(answers).toEqual([
    { ok: true, data: true },
    { ok: true, data: true },
    { ok: true, data: false },
  ])

  const bytes = () => new Uint8Array(readFileSync(pdf))
  const { text } = await extractText(bytes(), { mergePages: true })
  // Not every system has a font for Chinese.
  for (const words of ['Fruit <3', 'A bold place.', 'Apples', 'три 🍎', 'Temperature'])
    expect(text).toContain(words)
  expect((await extractLinks(bytes())).links.flat()).toContain('https://example.com/there')
  const images = await extractImages(bytes(), 1)
  expect(images.filter(({ width }) => width === 2)).toHaveLength(2)
  expect(asked.filter((url) => url.endsWith('.png'))).toEqual(['http://pictures.example.com/web.png'])

  const { value } = await mammoth.convertToHtml({ path: word })
  for (const part of [
    '<a href="https://example.com/there"><strong>bold</strong> place</a>',
    `<img alt="Picture" src="data:image/png;base64,${PICTURE}"`,
    '<td><p>三</p></td>',
  ])
    expect(value).toContain(part)
})
