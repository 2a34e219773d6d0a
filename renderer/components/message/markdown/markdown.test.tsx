import '@renderer/services/testing'
import '@renderer/components/kit/testing'

import { writeAnswer } from '@shared/markdown/keepLines'
import { getSchema } from '@tiptap/core'
import { DOMParser } from '@tiptap/pm/model'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page, userEvent } from 'vitest/browser'

import { MessageListProvider } from '@renderer/components/message-list'

import { NoteText } from '../../rich-editor/document/noteText'
import { noteNodes } from '../../rich-editor/nodes'
import { CodeStyleProvider } from '../code/CodeStyleProvider'
import { copySelection, readTable } from '../selection'
import { ChatMarkdown, type ChatMarkdownProps } from './ChatMarkdown'
import { markdownToPlainHtml } from './copyMarkdown'

const Answer = ({ status = 'success', content, ...rest }: AnswerProps) => (
  <CodeStyleProvider>
    <ChatMarkdown block={{ id: 'a', status, content }} {...rest} />
  </CodeStyleProvider>
)
type AnswerProps = { status?: string; content: string } & Partial<ChatMarkdownProps>

const markdown = () => document.querySelector('.markdown')!
const frame = () => new Promise(requestAnimationFrame)
/** Formulas, HTML, colours and tools come late. */
const isComplete = () => {
  expect(document.querySelector('.code-bar:not(:has(button))')).toBeNull()
  expect(document.querySelector('.formula-source')).toBeNull()
  expect(document.querySelector('.uncoloured')).toBeNull()
}

const SECTION = `## A heading

Some **bold** words, \`code\`, [a link](https://example.com/a), $x^2$ and about $15 of text that goes on for a while.

1. First
2. Second with *stress*

   and a second paragraph

| Name | Size |
| :-- | --: |
| one | 12 |
| two | 34 |

$$
\\int_0^1 x^2 dx
$$

`
const WHOLE = `${SECTION}
<details>
<summary>More</summary>

Inside **here**[^n], see [the docs][docs].

</details>

> [!WARNING]
> Take care.

\`\`\`ts
const a = "<b>"

const b = 2
\`\`\`

${SECTION}
- [x] done
- [ ] open

中文**重要（注意）**的 https://example.com/a，后面

[docs]: https://example.com/docs
[^n]: A note on [the docs][docs].
`

/** What a reader sees; code lines are named by their colours in the order in which these came. */
const look = () =>
  markdown()
    .innerHTML.replaceAll(/token-\d+/g, '')
    .replaceAll(/ style="opacity[^"]*"/g, '')
    // Attributes stand in the order in which they were set.
    .replaceAll(/(?: [\w-]+="[^"]*"){2,}(?=>)/g, (all) =>
      all
        .match(/ [\w-]+="[^"]*"/g)!
        .toSorted()
        .join(''),
    )

it('shows a text that has streamed as it shows the stored one', async () => {
  const stored = await render(<Answer content={WHOLE} />)
  await vi.waitFor(isComplete)
  await vi.waitFor(() => expect(document.querySelector('details')).not.toBeNull())
  const expected = look()
  expect(markdown().textContent).toContain('about $15 of text')
  expect(
    markdown().querySelectorAll('strong, table, .katex-display, .markdown-alert-warning, section li'),
  ).toHaveLength(10)
  expect(markdown().querySelectorAll('a[href="https://example.com/docs"]')).toHaveLength(2)
  await stored.unmount()

  const live = await render(<Answer status="streaming" content="" />)
  for (let end = 0; end < WHOLE.length; end += 37) {
    await live.rerender(<Answer status="streaming" content={WHOLE.slice(0, end)} />)
    await frame()
  }
  await live.rerender(<Answer content={WHOLE} />)
  await vi.waitFor(() => expect(look()).toBe(expected))
})

it('does not write out slowly what has come all at once', async () => {
  const live = await render(<Answer status="streaming" content="" />)
  const content = 'word '.repeat(2000)
  await live.rerender(<Answer content={content} />)
  await vi.waitFor(() => expect(markdown().textContent).not.toBe(''))
  expect(markdown().textContent.length).toBeGreaterThan(content.length - 1010)
})

it('leaves finished blocks and the reader where they are', async () => {
  const Page = ({ content }: { content: string }) => (
    <div data-testid="list" style={{ height: 300, overflowY: 'auto' }}>
      <Answer status="streaming" content={content} />
    </div>
  )
  const screen = await render(<Page content={SECTION.repeat(3)} />)
  await vi.waitFor(isComplete)
  const list = screen.getByTestId('list').element()
  const readBlocks = () => [...document.querySelectorAll('.stretch > *')]
  const blocks = readBlocks()
  list.scrollTop = 200
  const place = blocks[4]!.getBoundingClientRect().top

  for (let end = 0; end < WHOLE.length; end += 60) {
    await screen.rerender(<Page content={SECTION.repeat(3) + WHOLE.slice(0, end)} />)
    await frame()
  }
  await vi.waitFor(() => expect(document.querySelectorAll('.markdown table')).toHaveLength(5))
  expect(
    readBlocks()
      .slice(0, blocks.length)
      .every((block, index) => block === blocks[index]),
  ).toBe(true)
  expect(list.scrollTop).toBe(200)
  expect(blocks[4]!.getBoundingClientRect().top).toBe(place)
})

it('leaves who reads near the end where they are, however many blocks come below', async () => {
  const textOf = (blocks: number) =>
    Array.from({ length: blocks }, (_, at) => `Block ${at}. ${'So. '.repeat(200)}`).join('\n\n')
  const Page = ({ blocks }: { blocks: number }) => (
    <div data-testid="list" style={{ height: 300, overflowY: 'auto' }}>
      <Answer status="streaming" content={textOf(blocks)} />
    </div>
  )
  const screen = await render(<Page blocks={32} />)
  const list = screen.getByTestId('list').element()
  list.scrollTop = list.scrollHeight - 700
  await frame()
  const block = document.querySelector('.stretch > :last-child')!
  const place = block.getBoundingClientRect().top
  await screen.rerender(<Page blocks={34} />)
  await vi.waitFor(() => expect(document.querySelectorAll('.stretch > p')).toHaveLength(34))
  await frame()
  expect(block.getBoundingClientRect().top).toBeCloseTo(place, 0)
})

it('draws only the end of a long table anew while it grows, and shows it as one', async () => {
  const drawnRows = new Set<number>()
  const components: ChatMarkdownProps['components'] = {
    strong({ children }) {
      drawnRows.add(Number(children))
      return <strong>{children}</strong>
    },
  }
  const words = (row: number) => (row === 333 ? 'the longest of all, in the middle' : 'short')
  const tableOf = (rows: number) =>
    `| No | Words |\n| --: | --- |\n${Array.from({ length: rows }, (_, row) => `| **${row}** | ${words(row)} |\n`).join('')}`
  const screen = await render(<Answer status="streaming" content={tableOf(400)} components={components} />)
  const { rows } = markdown().querySelector('table')!
  expect([rows.length, drawnRows.size]).toEqual([401, 400])

  drawnRows.clear()
  await screen.rerender(<Answer content={tableOf(410)} components={components} />)
  await vi.waitFor(() => expect(markdown().textContent).toMatch(/409short$/))
  expect([0, 100, 300].filter((row) => drawnRows.has(row))).toEqual([])

  const placesOf = (row: number) =>
    Array.from(rows[row + 1]!.cells, (cell) => {
      const { left, width, height } = cell.getBoundingClientRect()
      return [left, width, height]
    })
  expect(placesOf(333)).toEqual(placesOf(0))
  getSelection()!.selectAllChildren(markdown())
  expect(getSelection()!.toString().trim().split('\n')).toEqual([
    'No\tWords',
    ...Array.from({ length: 410 }, (_, row) => `${row}\t${words(row)}`),
  ])
})

it('draws only the end of a long list anew while it grows, and shows it as one', async () => {
  const drawnItems = new Set<number>()
  const components: ChatMarkdownProps['components'] = {
    strong({ children }) {
      drawnItems.add(Number(children))
      return <strong>{children}</strong>
    },
  }
  const listOf = (items: number) =>
    `Before\n\n${Array.from({ length: items }, (_, item) => `${item + 7}. **${item}** so\n`).join('')}`
  const screen = await render(<Answer status="streaming" content={listOf(45)} components={components} />)
  const first = markdown().querySelector('li')!
  await screen.rerender(<Answer status="streaming" content={listOf(400)} components={components} />)
  await vi.waitFor(() => expect(markdown().textContent).toMatch(/399 so\s*$/))

  drawnItems.clear()
  await screen.rerender(<Answer content={`${listOf(410)}\nAfter`} components={components} />)
  await vi.waitFor(() => expect(markdown().textContent).toMatch(/409 so\s*After$/))
  expect([0, 100, 300].filter((item) => drawnItems.has(item))).toEqual([])
  expect(markdown().querySelectorAll('ol')).toHaveLength(1)
  expect(markdown().querySelector('ol')).toMatchObject({ start: 7, childElementCount: 410 })
  expect(markdown().querySelector('li')).toBe(first)
})

it('takes the name of a file behind the language of its code for what it is', async () => {
  await render(<Answer content={'```js:src/cart.js\nlet a = 1\n```'} />)
  await expect.element(page.getByRole('figure', { name: 'src/cart.js', exact: true })).toBeVisible()
  // Only JavaScript can be run.
  await page.getByRole('button', { name: 'More' }).click()
  await expect.element(page.getByRole('button', { name: 'Run' })).toBeVisible()
})

it('lets a drawing shrink with the column, whatever its own sides are', async () => {
  const drawing = '<svg width="800" height="200" viewBox="0 0 10 10"><rect width="10" height="10"/></svg>'
  await render(
    <div style={{ width: 400 }}>
      <Answer content={drawing} />
    </div>,
  )
  await vi.waitFor(() => expect(document.querySelector('.markdown svg')).not.toBeNull())
  const { width, height } = document.querySelector('.markdown svg')!.getBoundingClientRect()
  expect([width, height]).toEqual([400, 100])
})

it('copies formulas as they were written, and code without its bar', async () => {
  await render(<Answer content={'Let $x^2$ be\n\n```js\na\n```\n\n$$\n\\frac{1}{2}\n$$\n\n- so'} />)
  await vi.waitFor(isComplete)
  await vi.waitFor(() => expect(document.querySelectorAll('.katex')).toHaveLength(2))
  const before = markdown().innerHTML
  getSelection()!.selectAllChildren(markdown())
  const clipboardData = new DataTransfer()
  markdown().dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  expect(clipboardData.getData('text/plain').replaceAll(/\n+/g, '\n').trim()).toBe(
    'Let x^2 be\na\n\\frac{1}{2}\nso',
  )
  expect(clipboardData.getData('text/html')).toContain('>x^2<')
  expect(markdown().innerHTML).toBe(before)
})

it('gives notes what was selected of an answer with all its formats', async () => {
  const text = `${SECTION.replace(':-- | --:', ':--- | ---:')}\`\`\`ts\na\n\n  b\n\`\`\`\n\n- [x] done\n- [ ] open\n`
  await render(<Answer content={text} />)
  await vi.waitFor(isComplete)
  getSelection()!.selectAllChildren(markdown())
  const clipboardData = new DataTransfer()
  copySelection({ clipboardData, defaultPrevented: false, preventDefault() {} })
  const copy = document.createElement('div')
  copy.innerHTML = clipboardData.getData('text/html')
  const schema = getSchema(noteNodes)
  expect(new NoteText('', schema).write(DOMParser.fromSchema(schema).parse(copy))).toBe(text)
})

it('copies an answer for other programs without what only this one has', async () => {
  const answer =
    'Is \\(E =\nmc^2\\), **注意：**见 https://a.b/c，后面[^1] ![x](y.png) ![z](data:image/png;base64,eg==) [in](#here)\n\n\\[\n1 \\\\\n2\n\\]\n\n' +
    '| a | b |\n|-|-|\n| `a|b` | 1<br>2 |\n\n- [x] ~~go~~\n\n[^1]: A <u>note</u>'
  const html = await markdownToPlainHtml(writeAnswer(answer))
  expect(html).toContain(
    '<p dir="auto">Is $E =\nmc^2$, <strong>注意：</strong>见 <a href="https://a.b/c">https://a.b/c</a>，后面',
  )
  expect(html).toContain(
    '<img alt="x"> <img src="data:image/png;base64,eg==" alt="z"> <a>in</a></p>\n<p dir="auto">$$\n1 \\\\\n2\n$$</p>',
  )
  expect(html).toContain('<td><code>a|b</code></td>\n<td>1<br>\n2</td>')
  expect(html).toContain('☑ <s>go</s>')
  expect(html).toMatch(/后面<sup><a[^>]*>\[1\]<\/a><\/sup>/)
  expect(html).toContain('A <u>note</u>')
  expect(html).not.toMatch(/(?:href|src)="(?!https:|data:)/)
})

it('copies some cells as a table, and some steps as a list', async () => {
  await render(<Answer content={'1. one\n2. **two**\n3. three\n\n| a | b |\n| - | - |\n| c | d |'} />)
  const copy = (from: Element, to: Element) => {
    getSelection()!.setBaseAndExtent(from.firstChild!, 0, to, to.childNodes.length)
    const clipboardData = new DataTransfer()
    markdown().dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
    return clipboardData.getData('text/html').replaceAll(/ [\w-]+="[^"]*"/g, '')
  }
  const [, two, three] = markdown().querySelectorAll('li')
  const [c, d] = markdown().querySelectorAll('td')
  expect(copy(two!, three!)).toMatch(/^<ol><li><strong>two<\/strong><\/li>\s*<li>three<\/li><\/ol>$/)
  expect(copy(c!, d!)).toMatch(/^<table><tbody><tr><td>c<\/td>\s*<td>d<\/td><\/tr><\/tbody><\/table>$/)
  expect(copy(two!.firstElementChild!, two!.firstElementChild!)).toBe('<strong>two</strong>')
})

it('copies lines of code with their blanks', async () => {
  await render(<Answer content={'```py\ndef f(x):\n    return x\n```'} />)
  await vi.waitFor(isComplete)
  const [first, last] = document.querySelectorAll('.line-content')
  getSelection()!.setBaseAndExtent(first!, 0, last!, last!.childNodes.length)
  const clipboardData = new DataTransfer()
  first!.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  expect(clipboardData.getData('text/plain')).toBe('def f(x):\n    return x')
  expect(clipboardData.getData('text/html')).toContain(
    '<pre><code class="language-py">def f(x):\n    return x</code></pre>',
  )
})

it('selects a whole paragraph by three clicks, whatever formulas it has', async () => {
  await render(<Answer content={'Take $\\frac{1}{2}$ of it\n\nnow'} />)
  await vi.waitFor(() => expect(document.querySelector('.katex')).not.toBeNull())
  await userEvent.tripleClick(document.querySelector('p')!, { position: { x: 5, y: 10 } })
  const clipboardData = new DataTransfer()
  copySelection({ clipboardData, defaultPrevented: false, preventDefault() {} })
  expect(clipboardData.getData('text/plain')).toBe('Take \\frac{1}{2} of it')
})

const TABLE = `| No | What | Sum |
|--|--|--|
| 1 | $\\frac{1}{x^2}$ or<br>\`a\\|b\` | 1200[^1] |
| 2 | | 1300<sup data-citation="3">3</sup> |

[^1]: As was said.`

it('copies tables with their formulas as they were written, a row a line', async () => {
  const copyRichContent = vi.fn()
  const exportTableAsExcel = vi.fn((table: HTMLTableElement) => readTable(table).rows[1])
  const value = {
    state: {},
    actions: { copyRichContent, exportTableAsExcel },
    meta: { selectionLayer: false },
  }
  const screen = await render(
    <MessageListProvider value={value as never}>
      <Answer content={TABLE} />
    </MessageListProvider>,
  )
  await vi.waitFor(() => expect(document.querySelector('.katex')).not.toBeNull())
  await vi.waitFor(() => expect(document.querySelector('td br')).not.toBeNull())
  const before = markdown().querySelector('table')!.innerHTML
  await userEvent.tab()
  await screen.getByRole('button', { name: 'Copy table' }).click()
  const [{ plainText, html }] = copyRichContent.mock.lastCall as [{ plainText: string; html: string }]
  expect(plainText).toBe('No\tWhat\tSum\n1\t\\frac{1}{x^2} or a|b\t1200\n2\t\t1300')
  expect(html).toMatch(/>1200<.*>1300</s)
  expect(html).toContain('>\\frac{1}{x^2}</span> or<br>')
  expect(html).not.toContain('katex')
  await screen.getByRole('button', { name: 'Save as Excel document' }).click()
  expect(exportTableAsExcel).toHaveLastReturnedWith(['1', '\\frac{1}{x^2} or\na|b', '1200'])
  expect(markdown().querySelector('table')!.innerHTML).toBe(before)
})

it('keeps a Chinese date in a table on one line', async () => {
  const long = '这里的说明很长'.repeat(9)
  const table = `| 说明 | 备注 | 日期 |\n|--|--|--|\n| ${long} | ${long} | 2026年12月31日 |`
  await render(
    <div style={{ width: 300 }}>
      <Answer content={table} />
    </div>,
  )
  const [text, , date] = markdown().querySelectorAll('td')
  const linesOf = (cell: Element) => {
    const range = document.createRange()
    range.selectNodeContents(cell)
    return new Set(Array.from(range.getClientRects(), ({ top }) => top)).size
  }
  expect(linesOf(text!)).toBeGreaterThan(1)
  expect(linesOf(date!)).toBe(1)
})

it('numbers the equations of each answer by themselves', async () => {
  const equations = (count: number) => '$$\\begin{equation} a \\end{equation}$$\n\n'.repeat(count)
  await render([2, 35].map((count) => <Answer key={count} content={equations(count)} />))
  await vi.waitFor(isComplete)
  const numbers = Array.from(document.querySelectorAll('.eqn-num'), ({ textContent }) => textContent)
  expect(numbers).toEqual([2, 35].flatMap((count) => Array.from({ length: count }, (_, at) => `(${at + 1})`)))
})

it('takes the colours of a drawing from itself, whatever others call theirs', async () => {
  const drawing =
    '<svg width="9" height="9"><linearGradient id="a"><stop offset="0"/></linearGradient><g fill="url(#a)"/></svg>'
  await render(<Answer content={`${drawing} ${drawing}[^n]\n\n[^n]: ${drawing}`} />)
  await vi.waitFor(() => expect(document.querySelectorAll('.markdown svg')).toHaveLength(3))
  for (const svg of document.querySelectorAll('.markdown svg')) {
    const name = /#([^)]+)/.exec(svg.querySelector('g')!.getAttribute('fill')!)![1]!
    expect(document.getElementById(name)).toBe(svg.querySelector('linearGradient'))
  }
})

it('shows an answer in which tags are opened without end', async () => {
  await render(<Answer content={`Press <kbd>A</kbd>\n\n${'<b>much '.repeat(5000)}`} />)
  await vi.waitFor(() => expect(document.querySelector('kbd')).not.toBeNull())
  expect(markdown().textContent).toMatch(/^Press A\s*much much/)
})

it('leads to files of the conversation', async () => {
  const openArtifactFile = vi.fn()
  const value = { state: {}, actions: { openArtifactFile }, meta: { selectionLayer: false } }
  const screen = await render(
    <MessageListProvider value={value as never}>
      <Answer content="See [the notes](docs/My%20notes.md#top) and [nothing](//a/b)" />
    </MessageListProvider>,
  )
  await screen.getByRole('button', { name: 'the notes' }).click()
  expect(openArtifactFile.mock.calls).toEqual([['docs/My notes.md']])
  expect(screen.getByRole('button', { name: 'nothing' }).query()).toBeNull()
})

it('ends no line within a number, nor beside a quotation mark', async () => {
  const quotes = "l'« Hôtel » et « **Vigne** », *quoi* ?! sagte »ja« und"
  await render(
    <Answer
      content={`| a |\n| - |\n| **1 450 000,00 ₽** |\n\nin 2027 about 5 % of \`1 000\`\n\n${quotes}`}
    />,
  )
  const kept = markdown().textContent.replaceAll('\u00A0', '_')
  expect(kept).toContain('1_450_000,00_₽')
  expect(kept).toContain('in 2027 about 5_% of 1 000')
  expect(kept).toContain("l'«_Hôtel_» et «_Vigne_», quoi_?! sagte »ja« und")
})
