import { writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import JSZip from 'jszip'
import mammoth from 'mammoth'
import { expect, it, onTestFinished } from 'vitest'

import { rmSync, mkdtempSync } from 'node:fs'

import { readOffice } from '../files/documents/readers/office'
import { buildWordDocument } from './wordDocument'

const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAAFklEQVR4nGP8z8DAwMDAxMDAwMDAAAANHQEDasKb6QAAAABJRU5ErkJggg=='

/** As another program reads it. */
async function read(markdown: string, sourcePath?: string): Promise<string> {
  const buffer = await buildWordDocument({ markdown, sourcePath })
  const { value } = await mammoth.convertToHtml({ buffer })
  return value.replaceAll(/<a id="[^"]*"><\/a>/g, '')
}

it.each([
  [
    'plain **bold** _both **of** them_ `code`',
    '<p>plain <strong>bold</strong> <em>both </em><strong><em>of</em></strong><em> them</em> code</p>',
  ],
  [
    '[a **bold** word](https://a.example/x) **after**',
    '<p><a href="https://a.example/x">a <strong>bold</strong> word</a> <strong>after</strong></p>',
  ],
  [
    '[![Build](https://b.example/x.svg)](https://a.example/)',
    '<p><a href="https://a.example/">Build</a></p>',
  ],
  ['[the][1] [place]()\n\n[1]: https://a.example/', '<p><a href="https://a.example/">the</a> place</p>'],
  ['one\ntwo  \nthree<br>four', '<p>one two<br />three<br />four</p>'],
  ['1 450 000,00 ₽', '<p>1\u00A0450\u00A0000,00\u00A0₽</p>'],
  ['+966 50 123 4567, 20 30', '<p>+966\u00A050\u00A0123\u00A04567, 20 30</p>'],
  ['# 标题\n\n中文\u0007 text', '<h1>标题</h1><p>中文 text</p>'],
  ['- [x] done\n- next\n  1. inner', '<p>☑\tdone</p><ul><li>next<ol><li>inner</li></ol></li></ul>'],
  ['$\\nope{a}$ for $5 or $6', '<p>$\\nope{a}$ for $5 or $6</p>'],
  [
    '10<sup>6</sup>\n\n<details><summary>More</summary>\n\nb\n\n</details>',
    '<p>10<sup>6</sup></p><p>More</p><p>b</p>',
  ],
  [
    '<table>\n<tr><th>a|b</th></tr>\n<tr><td>1<br>\n2</td><td><b>3</b></td></tr></table>',
    '<table><thead><tr><th><p><strong>a|b</strong></p></th><th></th></tr></thead>' +
      '<tbody><tr><td><p>1<br />2</p></td><td><p><strong>3</strong></p></td></tr></tbody></table>',
  ],
  ['| | |\n|-|-|\n| a | b |', '<table><tr><td><p>a</p></td><td><p>b</p></td></tr></table>'],
  ['<ruby>漢字<rt>かんじ</rt></ruby>だ', '<p>漢字(かんじ)だ</p>'],
])('writes %j so that others read it', async (markdown, html) => {
  expect(await read(markdown)).toBe(html)
})

it.each([
  ['x_1 = \\frac{-b}{2a}', 'x_1=\\frac{−b}{2a}'],
  ['(a+1)^2, ]0, 1[', '{(a+1)}^2,]0,1['],
  ["\\sum_{i=1}^n (i+1) = f'(x)", '\\sum_{i=1}^n(i+1)=f′(x)'],
  ['\\ce{2H2O + Fe^3+}', '2\u2009H_2O+{Fe}^{3+}'],
  ['a \\stackrel{?}{=} \\underset{x}{\\min} b', 'a=^{?}min_xb'],
  ['\\begin{array}{c|c} a & b \\end{array}', '\\begin{matrix}a & \\vert  & b\\end{matrix}'],
  ['\\left|v\\right| \\text{nếu}', '\\vert v\\vert nếu'],
  ['3 \\underline{\\qquad} + \\boxed{\\phantom{0}}', '3\\underline{\u2003\u2003}+□'],
  [
    '\\begin{align} a &= 1 \\tag{A} \\\\ b &= 2 \\end{align}',
    '\\begin{matrix}a & =1 & \u2003(A) \\\\ b & =2 & \u2003(1)\\end{matrix}',
  ],
])('writes %j as a formula of Word', async (tex, formula) => {
  const document = await buildWordDocument({ markdown: `so\n$$${tex}$$\nand **on**` })
  expect(await readOffice(document, 'docx')).toBe(`so\n\n$$${formula}$$\n\nand **on**`)
})

it('writes what a model repeats without end', async () => {
  const formula = `${'('.repeat(1900)}x${')'.repeat(1900)}`
  await expect(buildWordDocument({ markdown: `$${formula}$` })).resolves.toBeDefined()
})

it('begins Arabic at the right', async () => {
  const markdown = '# مرحبا\n\n3 كتب عن React\n\n- واحد\n\nPlain مرحبا'
  const files = await JSZip.loadAsync(await buildWordDocument({ markdown }))
  const content = await files.file('word/document.xml')!.async('string')
  expect(content.match(/<w:p>.*?<\/w:p>/g)!.map((text) => text.includes('<w:bidi/>'))).toEqual([
    true,
    true,
    true,
    false,
  ])
})

it('lets signs and columns run the way of their text', async () => {
  const markdown =
    'قال **نعم** (see Word 2021)! Word (2021).\n\nThe word كتاب 1 (book).\n\n| أ | b |\n|--:|---|\n| ج | d |\n\n> نعم'
  const files = await JSZip.loadAsync(await buildWordDocument({ markdown }))
  const content = await files.file('word/document.xml')!.async('string')
  const runs = content.split('<w:tbl>')[0]!.match(/<w:r>.*?<\/w:r>/g)!
  const fromRight = runs.map(
    (run) => `${run.includes('<w:rtl/>') ? '<' : '>'}${run.replaceAll(/<[^>]*>/g, '')}`,
  )
  expect(fromRight).toEqual([
    '<قال ',
    '<نعم',
    '< (',
    '>see Word 2021',
    '<)! ',
    '>Word (2021)',
    '<.',
    '>The word ',
    '<كتاب 1',
    '> (book).',
  ])
  expect(content).toContain('<w:bidiVisual/>')
  expect(content).toMatch(/<w:pBdr><w:right [^>]*><\/w:pBdr>/)
  // Word takes "left" for where the line begins.
  expect(content).toContain('<w:bidi/><w:jc w:val="left"/>')
})

it('writes notes as footnotes of Word, which its own reader knows again', async () => {
  const markdown =
    'A[^n][^m], B[^n]\n\n| C[^c] |\n|---|\n\n[^n]: *One*, see[^in]\n[^m]: Two\n[^c]: - Four\n[^in]: Three'
  expect(await readOffice(await buildWordDocument({ markdown }), 'docx')).toBe(
    'A[^1][^2][^3], B[1]\n\n| **C**[^4] | \n|---|\n\n' +
      '[^1]: *One*, see[2]\n\n[^2]: Three\n\n[^3]: Two\n\n[^4]: \n\n-   Four',
  )
})

it('takes in pictures of this computer, and names the others', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'word-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(path.join(folder, 'a b.png'), Buffer.from(PICTURE, 'base64'))
  const note = path.join(folder, 'note.md')
  const shown = `<img alt="it" src="data:image/png;base64,${PICTURE}" />`
  expect(await read('![it](a%20b.png)', note)).toBe(`<p>${shown}</p>`)
  expect(await read(`![it](data:image/png;base64,${PICTURE})`)).toBe(`<p>${shown}</p>`)
  writeFileSync(path.join(folder, 'a.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')
  expect(await read('![it](a.svg)', note)).toContain('src="data:image/png;')
  const others = '![gone](gone.png) ![far](https://a.example/b.png)'
  expect(await read(others, note)).toBe('<p>gone <a href="https://a.example/b.png">far</a></p>')
})

it('writes a table, its head in bold', async () => {
  const cells = '<tr><td><p>x</p></td><td><p><strong>y</strong></p></td></tr>'
  expect(await read('|a|b|\n|-|-:|\n|x|**y**|')).toBe(
    `<table><thead><tr><th><p><strong>a</strong></p></th><th><p><strong>b</strong></p></th></tr></thead><tbody>${cells}</tbody></table>`,
  )
})

it('keeps a picture within its column', async () => {
  const wide = Buffer.from('GIF89a\xF4\x01\x2C\x01', 'latin1').toString('base64')
  const markdown = `|a|b|c|\n|-|-|-|\n|one two three|![](data:image/gif;base64,${wide})|x|`
  const document = await buildWordDocument({ markdown })
  const content = await (await JSZip.loadAsync(document)).file('word/document.xml')!.async('text')
  const [, column] = Array.from(content.matchAll(/<w:gridCol w:w="(\d+)"/g), ([, width]) => Number(width))
  const picture = Number(/<wp:extent cx="(\d+)"/.exec(content)![1])
  // One counts in twentieths of a point, the other in parts of a metre.
  expect(picture / 635).toBeLessThan(column!)
  expect(picture / 635).toBeGreaterThan(column! / 2)
})
