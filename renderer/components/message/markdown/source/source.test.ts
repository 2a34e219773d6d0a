import { processLatexBrackets } from '@shared/markdown/latexBrackets'
import katex from 'katex'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { expect, it } from 'vitest'

import { countEquations } from '../elements/equationNumbers'
import { rewriteSvgReference } from '../html/svg'
import { getCodeBlockId, updateCodeBlock } from './codeBlocks'
import { completeMarkdown } from './completeMarkdown'
import { transformMarkdownOutsideHtmlArtifacts } from './htmlArtifacts'
import { markdownToPlainDocument, previewMarkdown } from './markdownToPlainText'
import { cleanMarkdownContent, extractHtmlTitle, getFileNameFromHtmlTitle } from './plainText'
import { removeSvgEmptyLines } from './svg'

it('goes once through delimiters that are never closed', () => {
  const start = process.threadCpuUsage()
  processLatexBrackets('\\( [a '.repeat(20_000))
  cleanMarkdownContent('[a]('.repeat(2000))
  removeSvgEmptyLines(`<svg></svg>${'<svg>'.repeat(50_000)}`)
  rewriteSvgReference(`url(#a${' '.repeat(50_000)}`, new Map())
  expect(process.threadCpuUsage(start).user).toBeLessThan(500_000)
})

it.each([
  ['some **bo', 'some **bo**'],
  ['some **bold*', 'some **bold**'],
  ['some **', 'some'],
  ['some ~~old~', 'some ~~old~~'],
  ['| **Na', '| **Na**\n|-|'],
  ['| x | $f(', '| x |\n|-|'],
  ['価格は**', '価格は'],
  ['価格は**100', '価格は**100**'],
  ['価格は**100**円', '価格は**100**円'],
  ['a *b* and `co', 'a *b* and `co`'],
  ['5 * 3 and a_b', '5 * 3 and a_b'],
  ['5*3', '5*3'],
  ['x=___, y', 'x=___, y'],
  ['see [the docs](https://exa', 'see the docs'],
  ['see [the do', 'see the do'],
  ['see [it](https://a.b/c_d) **n', 'see [it](https://a.b/c_d) **n**'],
  ['a ![pic](https://exa', 'a'],
  // None of these becomes a heading, a rule or an empty bullet for a moment.
  ['Some text\n-', 'Some text'],
  ['Some text\n\n##', 'Some text\n\n'],
  ['- one\n- [', '- one\n'],
  ['Done.\n\n[1]: https://exa', 'Done.\n\n'],
  ['| a | b |', '| a | b |\n|-|-|'],
  ['| a | b |\n| --', '| a | b |\n|-|-|'],
  ['| a | b |\n| :-: | --- |', '| a | b |\n| :-: | --- |'],
  ['a <br', 'a'],
  ['so $a_1$ is $\\fra', 'so $a_1$ is'],
  ['| a | b |\n| - | - |\n| c | $O(n', '| a | b |\n| - | - |\n| c |'],
  ['from $5 to **$1', 'from $5 to **$1**'],
  ['at $440\\', 'at'],
  ['from $5 (+$', 'from $5 (+'],
  ['Bars ($$) and pubs ($$)', 'Bars ($$) and pubs ($$)'],
  ['So\n$$\n\\begin{cases}\na', 'So $$\\begin{cases} a\\end{cases}$$'],
  [`in $HOME ${'there are files '.repeat(6)}`, `in $HOME ${'there are files '.repeat(6).trim()}`],
  ['so \\(a_1 = \\', 'so'],
  ['So\n\\[\nx = 1\n+', 'So $$x = 1$$'],
  ['`\\(` opens it', '`\\(` opens it'],
  // Code is as it is, but for the fence that is being closed.
  ['```js\nlet a = **b', '```js\nlet a = **b'],
  ['```js\nlet a\n``', '```js\nlet a'],
  ['```js\na\n```\nIt is **b', '```js\na\n```\nIt is **b**'],
  ['**done** and `done`', '**done** and `done`'],
])('shows %j as %j while it is written', (text, result) => {
  expect(completeMarkdown(text)).toBe(result)
})

const codes = (markdown: string) => fromMarkdown(markdown).children.filter((node) => node.type === 'code')

it.each([
  ['a fence', '```js\nold\n```', 'x\n\ny', '```js\nx\n\ny\n```'],
  ['code that holds a fence', '```\nold\n```', 'a\n```\nb', '````\na\n```\nb\n````'],
  [
    'a list',
    '1. Do\n\n   ```sh\n   old\n   ```\n2. Then',
    'x\ny',
    '1. Do\n\n   ```sh\n   x\n   y\n   ```\n2. Then',
  ],
  ['a quote', '> ~~~\n> old\n> ~~~', 'x\ny', '> ~~~\n> x\n> y\n> ~~~'],
  ['indented code', 'A\n\n    old\n\nB', 'x', 'A\n\n```\nx\n```\n\nB'],
  ['lines as Windows ends them', '```js\r\nold\r\n```\r\n', 'x\ny', '```js\r\nx\r\ny\r\n```\r\n'],
  ['dollars', '```js\nold\n```', '$& $1', '```js\n$& $1\n```'],
])('writes code back into %s', (_, markdown, code, result) => {
  const around = ['[cite:a-1] $x_1$ | a |\n\n', '\n\n- [ ] task *a_b*\n']
  const id = getCodeBlockId(0, 'old')
  expect(updateCodeBlock(around[0] + markdown + around[1], id, code)).toBe(around[0] + result + around[1])
})

it('tells equal blocks apart, and refuses when the block has gone', () => {
  const markdown = '```\nsame\n```\n\n```\nother\n```\n\n```\nsame\n```'
  const values = codes(updateCodeBlock(markdown, getCodeBlockId(2, 'same'), 'new')).map(({ value }) => value)
  expect(values).toEqual(['same', 'other', 'new'])
  // Found by what it holds when the blocks were counted otherwise.
  expect(codes(updateCodeBlock(markdown, getCodeBlockId(4, 'other'), 'new'))[1]!.value).toBe('new')
  expect(updateCodeBlock('It broke off\n```js\nold', getCodeBlockId(0, 'old'), 'new')).toMatch(
    /off\n```js\nnew\n```$/,
  )
  expect(() => updateCodeBlock(markdown, getCodeBlockId(0, 'gone'), 'new')).toThrow('no longer')
  expect(() => updateCodeBlock(markdown, getCodeBlockId(5, 'same'), 'new')).toThrow('no longer')
})

it('keeps HTML documents byte for byte while the text around them changes', () => {
  const page = '<!doctype html>\n<html>\n<body>\\(a\\)\n\n  $& ZSHTML0__ \\(b\\)</body>\n</html>'
  const code = '```html\n<p>\\(c\\)</p>\n```'
  const text = (x: string) => `${x} one\n\n${page}\n\n${x} two <b>${x}</b>\n\n${code}\n`
  expect(transformMarkdownOutsideHtmlArtifacts(text('\\(x\\)'), processLatexBrackets)).toBe(text('$x$'))
})

it('shows a source to the letter, without the marks of Markdown', () => {
  const text =
    'The *rate* is 3.5% (or -0.25), **$1,200.50** by 1/2/2027: [terms](https://a.b), https://c.d/e_f'
  expect(cleanMarkdownContent(`# Loan_2\n\n${text}`)).toBe(
    'Loan_2\n\nThe rate is 3.5% (or -0.25), $1,200.50 by 1/2/2027: terms, https://c.d/e_f',
  )
  const chapters = '4. Side effects\n1. Headache\n2. Nausea\n5. Storage'
  expect(cleanMarkdownContent(chapters)).toBe(chapters)
})

it('gives the name of a page', () => {
  expect(extractHtmlTitle('<TITLE> A & B </TITLE>')).toBe('A & B')
  expect(extractHtmlTitle('<head><title>Half a ti')).toBe('Half a ti')
  expect(getFileNameFromHtmlTitle('Größe: 3 / 4!')).toBe('Größe-3-4')
  expect(removeSvgEmptyLines('a\n\n<svg>\n\n<g/>\n  \n</svg>\n\nb')).toBe('a\n\n<svg>\n<g/>\n</svg>\n\nb')
  const code = '```html\n<svg>\n\n</svg>\n```\n'
  expect(removeSvgEmptyLines(`${code}<svg>\n\n</svg>`)).toBe(`${code}<svg>\n</svg>`)
})

it('shows numbers, names and marks in a preview as they were said', () => {
  expect(previewMarkdown('# Costs\n\n**$3.50** (5%) in `my_file.csv`, see [it](https://a.b)')).toBe(
    'Costs $3.50 (5%) in my_file.csv, see it',
  )
  expect(previewMarkdown('<div>\nhello')).toBe('hello')
  expect(previewMarkdown('<hr>')).toBe('<hr>')
  expect(previewMarkdown('Look: **Bozen, `src/**/*.ts`, Mer…')).toBe('Look: Bozen, src/**/*.ts, Mer…')
  expect(previewMarkdown('...Ana*, 5*3 a * b, *.ts, *Meran...')).toBe('...Ana, 5*3 a * b, *.ts, Meran...')
  expect(previewMarkdown('| 3 | **Meran** | | 5 h |')).toBe('3 · Meran · 5 h')
  expect(previewMarkdown('The integral $I = \\int_{-\\inf…')).toBe('The integral …')
  expect(previewMarkdown('So $$a$$ and $$b = \\int_{-\\inf…')).toBe('So $$a$$ and …')
  expect(previewMarkdown('`echo $HOME`, then `\\w+` finds the n…')).toBe('echo $HOME, then \\w+ finds the n…')
  expect(previewMarkdown('So[^1]:\n\n| Day | Pla…')).toBe('So: Day · Pla…')
})

it('takes the marks out of a text and nothing else', () => {
  const markdown =
    '## Version 1.2\n\nIt *costs* **$5.00** (50%), see [it](https://a.b).\n\n3. one\n   - `a_b`\n4. [x] two\n\n| a | b |\n|---|---|\n| 1<br>2 |  |\n\n```js\nf(x)\n```'
  expect(markdownToPlainDocument(markdown)).toBe(
    'Version 1.2\n\nIt costs $5.00 (50%), see it.\n\n3. one\n   - a_b\n4. [x] two\n\na\tb\n1 2\t\n\nf(x)',
  )
})

it.each([
  'a = b',
  '\\begin{equation} a \\end{equation}',
  '\\begin{equation*} a \\end{equation*}',
  '\\begin{align} a &= b \\\\ c &= d \\nonumber \\\\[2pt] e &= f \\end{align}',
  '\\begin{align} a &= \\begin{pmatrix} 1 \\\\ 2 \\end{pmatrix} \\\\ \\sum_{\\substack{i \\\\ j}} c &= d \\tag{*} \\end{align}',
  '\\begin{gather} a \\\\ b \\\\ \\end{gather}',
  '\\begin{equation} \\begin{aligned} a &= \\{ b \\\\ c &= d \\} \\end{aligned} \\end{equation}',
  '\\begin{equation} \\begin{split} a &= b \\\\ c &= d \\end{split} % \\end{equation}\n \\end{equation}',
  '\\begin{alignat}{2} a &= b \\cr c &= d \\end{alignat}',
])('knows how many numbers a formula has: %s', (tex) => {
  const typeset = katex.renderToString(tex, { displayMode: true, strict: 'ignore' })
  expect(countEquations(tex)).toBe(typeset.split('class="eqn-num"').length - 1)
})
