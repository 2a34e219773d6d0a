import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import path from 'node:path'

import { Document, ExternalHyperlink, Packer, Paragraph, TextRun } from 'docx'
import { expect, it } from 'vitest'

import { type StartedApp, startApp } from '@tests/support/startApp'

async function show({ page, folder }: StartedApp, name: string, content: string | Uint8Array): Promise<void> {
  const file = path.join(folder, name)
  writeFileSync(file, content)
  await page.evaluate((given) => {
    const detail = { path: `/app/file-preview?${new URLSearchParams({ path: given })}` }
    dispatchEvent(new CustomEvent('zentri:open-main-route', { cancelable: true, detail }))
  }, file)
}

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

it('shows web pages, PDF files and Word documents without letting them out', async () => {
  const requests: string[] = []
  const server = createServer((request, response) => {
    requests.push(request.url!)
    response.end()
  }).listen(0, '127.0.0.1')
  await using app = await startApp()
  const { page } = app
  await page.evaluate(() => window.api.preference.set('app.onboarding.provider_setup.status', 'completed'))
  await page.getByRole('tab').first().waitFor()
  const outside = `http://127.0.0.1:${(server.address() as { port: number }).port}`

  writeFileSync(path.join(app.folder, 'own.png'), Buffer.from(PIXEL, 'base64'))
  writeFileSync(path.join(app.folder, 'diary.txt'), 'secret')
  await show(
    app,
    'page.html',
    `<img src="own.png" alt="own"><img src="${outside}/picture"><form action="${outside}/form"></form><p></p><script>
      const tell = (text) => (document.querySelector('p').append(text + ' '))
      try { tell(typeof parent.api) } catch { tell('no bridge') }
      try { document.forms[0].submit() } catch {}
      const ask = (address) => fetch(address).then(() => 'read', () => 'refused')
      Promise.all([ask('diary.txt'), ask('${outside}/fetch')]).then((all) => tell(all.join()))
    </script>`,
  )
  const frame = page.frameLocator('iframe[title="page.html"]')
  await expect.poll(() => frame.locator('p').textContent()).toBe('no bridge refused,refused ')
  const widthOf = () =>
    frame.getByAltText('own').evaluate((image) => (image as HTMLImageElement).naturalWidth)
  await expect.poll(widthOf).toBe(1)

  await show(app, 'plan.pdf', createPdf('The plan'))
  await page.locator('.textLayer', { hasText: 'The plan' }).waitFor()

  const link = new ExternalHyperlink({ link: `${outside}/link`, children: [new TextRun('Calendar')] })
  const word = new Document({ sections: [{ children: [new Paragraph({ children: [link] })] }] })
  await show(app, 'letter.docx', await Packer.toBuffer(word))
  await page.frameLocator('iframe[title="letter.docx"]').getByText('Calendar').click()
  await expect.poll(() => app.openedOutside()).toEqual([`${outside}/link`])
  expect(requests).toEqual([])
  server.close()
})

/** One page with one line. */
function createPdf(text: string): string {
  const content = `BT /F 24 Tf 50 700 Td (${text}) Tj ET`
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources<</Font<</F 5 0 R>>>>/Contents 4 0 R>>',
    `<</Length ${content.length}>>stream\n${content}\nendstream`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  ]
  let pdf = '%PDF-1.5\n'
  const offsets = objects.map((object, index) => {
    const offset = pdf.length
    pdf += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(offset).padStart(10, '0')} 00000 n \n`
  })
  const table = pdf.length
  return `${pdf}xref\n0 6\n0000000000 65535 f \n${offsets.join('')}trailer<</Size 6/Root 1 0 R>>\nstartxref\n${table}\n%%EOF`
}
