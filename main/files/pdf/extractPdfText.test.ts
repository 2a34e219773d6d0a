import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import { expect, it, onTestFinished } from 'vitest'

import { extractPdfText } from './extractPdfText'

/** One page for each text. */
function makePdf(texts: string[], trailer = ''): Buffer {
  const pages = texts.map((text, index) => {
    const content = `BT /F 12 Tf 20 20 Td (${text}) Tj ET`
    const page = 10 + index * 2
    return `${page} 0 obj <</Type/Page /Parent 2 0 R /MediaBox[0 0 200 50] /Contents ${page + 1} 0 R
      /Resources<</Font<</F 3 0 R>>>>>> endobj
      ${page + 1} 0 obj <</Length ${content.length}>> stream\n${content}\nendstream endobj`
  })
  const kids = texts.map((_, index) => `${10 + index * 2} 0 R`)
  return Buffer.from(`%PDF-1.4
    1 0 obj <</Type/Catalog /Pages 2 0 R>> endobj
    2 0 obj <</Type/Pages /Kids[${kids.join(' ')}] /Count ${kids.length}>> endobj
    3 0 obj <</Type/Font /Subtype/Type1 /BaseFont/Helvetica>> endobj
    ${pages.join('\n')}
    trailer <</Root 1 0 R ${trailer}>>\n%%EOF`)
}

it('reads the text of all pages, however the PDF is given', async () => {
  const pdf = makePdf(['First page', 'Second page'])
  const folder = mkdtempSync(path.join(os.tmpdir(), 'pdf-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = path.join(folder, 'a b.pdf')
  writeFileSync(file, pdf)
  const sources = [pdf, new Uint8Array(pdf).buffer, pdf.toString('base64'), pathToFileURL(file)]
  expect(await Promise.all(sources.map(extractPdfText))).toEqual(sources.map(() => 'First page\nSecond page'))
  expect(pdf.subarray(0, 4).toString()).toBe('%PDF')
})

it('says what is wrong with a PDF that it cannot read', async () => {
  await expect(extractPdfText(Buffer.from('no PDF'))).rejects.toThrow('damaged')
  await expect(extractPdfText(makePdf(['x']).subarray(0, 40))).rejects.toThrow('damaged')
  const key = `<${'00'.repeat(32)}>`
  const lock = `/ID[<00><00>] /Encrypt<</Filter/Standard /V 1 /R 2 /P -4 /O${key} /U${key}>>`
  await expect(extractPdfText(makePdf(['x'], lock))).rejects.toThrow('locked with a password')
})
