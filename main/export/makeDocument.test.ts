import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { toFileUrl } from '@shared/data/file'
import { testApp } from '@tests/support/testApp'
import { expect, it } from 'vitest'

import { application } from '../core/application'
import { makePrintableHtml } from './makeDocument'
import { renderMarkdown } from './markdown'
import { buildPrintableHtml } from './printableHtml'

it('shows the pictures of a text from where the data folder is now', async () => {
  const app = await testApp({ services: {} })
  const folder = application.getPath('feature.files.data')
  const name = '01a2ca25-69b7-7058-b7a9-c494f93ce7b0.png'
  mkdirSync(folder, { recursive: true })
  writeFileSync(path.join(folder, name), '')
  const other = 'file:///old/01a2ca25-69b7-7058-b7a9-000000000000.png'
  const markdown = `![a](file:///old%20place/Files/${name}) ![b](${other})`
  const html = await makePrintableHtml({ title: 'Plan', markdown })
  expect(Array.from(html.matchAll(/src="(file:[^"]+)"/g), ([, address]) => address)).toEqual([
    toFileUrl(path.join(folder, name)),
    other,
  ])
  await app.stop()
})

it.each([
  ['$a\\,b$', /^<p><span class="katex"><math .*<mi>a<\/mi>/],
  ['$$a$$', /<math [^>]*display="block"/],
  ['5~10, 3~4', /^<p>5~10, 3~4<\/p>$/],
  ['$5 or $6', /^<p>\$5 or \$6<\/p>$/],
  ['$\\nope{$', /^<p><code class="language-math math-inline">\\nope\{<\/code><\/p>$/],
])('prints %s as what it is', (markdown, html) => {
  expect(renderMarkdown(markdown)).toMatch(html)
})

it.each([
  ['Tarif & prix', '# Tarif : *prix*', 1],
  ['Prix', '## 📝 Secretary\n\n# Prix', 1],
  ['Lisbon for two', '## Lisbon for two', 0],
  ['Tarif', '# Tarif de 1831', 2],
  ['Tarif', 'Tarif', 1],
])('prints the title %s above "%s" once', (title, markdown, headings) => {
  const html = buildPrintableHtml({ title, markdown, language: 'fr-FR' })
  expect(html.split('<h1')).toHaveLength(headings + 1)
})

it('prints the picture of a diagram in the place of its code, also in a list', () => {
  const address = 'data:image/svg+xml;base64,AAAA'
  const drawings = [{ language: 'dot', code: 'digraph {}', address, width: 90 }]
  const html = renderMarkdown(
    'a\n```dot\ndigraph {}\n```\n\n- b\n  ```dot\n  digraph {}\n  ```\n\n```text\ndigraph {}\n```\n',
    'mathml',
    drawings,
  )
  expect(html.split(`<img src="${address}" alt="dot" width="90">`)).toHaveLength(3)
  expect(html).toContain('<code class="language-text">digraph {}')
})
