import { mainProcess } from '@renderer/services/testing'
import '@renderer/components/kit/testing'

import { ThemeMode } from '@shared/data/preference'
import { Activity, type ReactNode } from 'react'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'

import { ThemeContext } from '@renderer/hooks/useTheme'

import { CodeBlock } from './CodeBlock'
import { CodeStyleProvider, useCodeStyle } from './CodeStyleProvider'
import { CodeViewer, type CodeViewerProps } from './CodeViewer'
import { ShikiStreamService } from './highlight/ShikiStreamService'
import { applyHighlight, type TokenLine } from './highlight/types'

const lineAt = (index: number) =>
  index % 5 === 4 ? '' : `${index % 5 ? '  ' : ''}const value${index} = read("${index}") // $& <b>`
const source = (length: number) => Array.from({ length }, (_, index) => lineAt(index)).join('\n')

const lines = () => [...document.querySelectorAll('.line-content')]
const isColoured = () => expect(document.querySelector('.uncoloured')).toBeNull()
const colours = () =>
  [...document.querySelectorAll('[class^=token]')].map((token) => getComputedStyle(token).color)

function Themed({ mode = 'light', children }: { mode?: 'light' | 'dark'; children: ReactNode }) {
  const theme = { theme: ThemeMode[mode], settedTheme: ThemeMode[mode], toggleTheme() {}, setTheme() {} }
  return (
    <ThemeContext value={theme}>
      <CodeStyleProvider>{children}</CodeStyleProvider>
    </ThemeContext>
  )
}

it('shows 400 lines as they are, and copies them as they are', async () => {
  const code = source(400)
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await render(
    <Themed>
      <CodeBlock code={code} language="ts" />
    </Themed>,
  )
  await vi.waitFor(isColoured)
  expect(
    lines()
      .map(({ textContent }) => textContent)
      .join('\n'),
  ).toBe(code)
  expect(new Set(colours()).size).toBeGreaterThan(3)
  await page.getByRole('button', { name: 'Copy code' }).click()
  expect(write).toHaveBeenCalledWith(code)

  getSelection()!.selectAllChildren(document.querySelector('.code-lines')!)
  expect(getSelection()!.toString()).toBe(code)
})

it('keeps Arabic words of code in their order, and has Arabic texts begin at the right', async () => {
  const show = (language: string) => (
    <Themed>
      <CodeViewer value={'["كتاب", "قلم"]'} language={language} />
    </Themed>
  )
  const view = await render(show('json'))
  await vi.waitFor(() => expect(colours().length).toBeGreaterThan(3))
  await vi.waitFor(isColoured)
  const tokens = [...lines()[0]!.children]
  const leftOf = (word: string) =>
    tokens.find(({ textContent }) => textContent.includes(word))!.getBoundingClientRect().left
  expect(leftOf('كتاب')).toBeLessThan(leftOf('قلم'))
  await view.rerender(show('text'))
  expect(getComputedStyle(lines()[0]!).unicodeBidi).toBe('plaintext')
})

it('saves tables so that Excel reads their letters', async () => {
  const save = vi.fn().mockResolvedValue('/tmp/a.csv')
  window.api.file = { save } as unknown as typeof window.api.file
  await render(
    <Themed>
      <CodeBlock code="Статья;1,5" language="csv" />
    </Themed>,
  )
  await page.getByRole('button', { name: 'Download', exact: false }).click()
  await vi.waitFor(() => expect(save).toHaveBeenCalledWith('Table.csv', '\uFEFFСтатья;1,5\n'))
})

it('draws long code in a text as it grows, and copies all that is selected', async () => {
  const code = source(5000)
  const show = (length: number) => (
    <div id="list" style={{ height: 500, overflowY: 'auto' }}>
      <p>before</p>
      <Themed>
        <CodeBlock code={source(length)} language="ts" />
      </Themed>
      <p>after</p>
    </div>
  )
  const screen = await render(show(10))
  const list = document.getElementById('list')!
  for (let length = 500; length <= 5000; length += 500) {
    await screen.rerender(show(length))
    list.scrollTop = list.scrollHeight
    await vi.waitFor(() => expect(lines().at(-1)!.textContent).toBe(lineAt(length - 1)))
  }
  await vi.waitFor(isColoured)

  const [before, after] = document.querySelectorAll('#list > p')
  getSelection()!.setBaseAndExtent(before!, 0, after!, 1)
  const copied = new Promise<string>((resolve) => {
    document.addEventListener('copy', () => resolve(getSelection()!.toString()), { once: true })
  })
  // Only the page in front may use the clipboard, and other tests have pages too.
  document.body.dispatchEvent(new ClipboardEvent('copy', { bubbles: true }))
  expect(await copied).toContain(`\n${code}\n`)
})

it('breaks long lines on demand', async () => {
  await render(
    <div style={{ width: 400 }}>
      <Themed>
        <CodeBlock code={'word '.repeat(60)} />
      </Themed>
    </div>,
  )
  const viewer = document.querySelector('.code-viewer')!
  expect(viewer.scrollWidth).toBeGreaterThan(viewer.clientWidth)
  await page.getByRole('button', { name: 'Wrap lines' }).click()
  expect(viewer.scrollWidth).toBe(viewer.clientWidth)
})

it('changes its colours with the theme', async () => {
  const code = <CodeViewer value={'const a = "b"'} language="typescript" expanded />
  const screen = await render(<Themed>{code}</Themed>)
  await vi.waitFor(isColoured)
  const light = colours()
  await screen.rerender(<Themed mode="dark">{code}</Themed>)
  await vi.waitFor(() => {
    isColoured()
    expect(colours()).toHaveLength(light.length)
    expect(colours().every((colour, index) => colour !== light[index])).toBe(true)
  })
  mainProcess.setPreference('chat.code.theme_dark', 'dracula')
  await vi.waitFor(() =>
    expect(getComputedStyle(document.querySelector('.code-viewer')!).backgroundColor).toBe('rgb(40, 42, 54)'),
  )
  mainProcess.setPreference('chat.code.theme_dark', 'github-dark')
})

it('goes on colouring when the page changes its theme and the code keeps its own', async () => {
  mainProcess.setPreference('chat.code.theme_light', 'dracula')
  mainProcess.setPreference('chat.code.theme_dark', 'dracula')
  const code = <CodeViewer value={source(500)} language="typescript" expanded />
  const screen = await render(<Themed>{code}</Themed>)
  await screen.rerender(<Themed mode="dark">{code}</Themed>)
  await vi.waitFor(isColoured)
  mainProcess.setPreference('chat.code.theme_light', 'github-light')
  mainProcess.setPreference('chat.code.theme_dark', 'github-dark')
})

const Viewer = (props: Partial<CodeViewerProps>) => (
  <Themed>
    <CodeViewer value="" language="typescript" maxHeight={300} {...props} />
  </Themed>
)

it('draws what is in sight of a long file, and copies what is selected beyond that', async () => {
  await render(<Viewer value={source(20_000)} options={{ lineNumbers: true }} />)
  await vi.waitFor(isColoured)
  expect(lines().length).toBeLessThan(80)

  const beginningOf = (line: number) => {
    const content = document.querySelector(`[data-index="${line}"] .line-content`)!
    return document.createTreeWalker(content, NodeFilter.SHOW_TEXT).nextNode()!
  }
  const start = beginningOf(3)
  const isSelected = new Promise((resolve) =>
    document.addEventListener('selectionchange', resolve, { once: true }),
  )
  getSelection()!.setBaseAndExtent(start, 2, start, 5)
  await isSelected
  document.querySelector('.code-viewer')!.scrollTop = 200 * 21
  await vi.waitFor(() => expect(document.querySelector('[data-index="200"]')).not.toBeNull())
  expect(document.querySelector('[data-index="100"]')).toBeNull()
  getSelection()!.extend(beginningOf(200), 3)

  const selected = source(201).split('\n').slice(3)
  const copied = () => {
    const clipboardData = new DataTransfer()
    beginningOf(200).parentElement!.dispatchEvent(
      new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }),
    )
    return clipboardData.getData('text/plain')
  }
  // The page hears of a selection a little later.
  await vi.waitFor(() =>
    expect(copied()).toBe([selected[0]!.slice(2), ...selected.slice(1, -1), 'con'].join('\n')),
  )
})

it('comes back from a hidden tab with the text of now', async () => {
  const Tab = ({ value, isHidden = false }: { value: string; isHidden?: boolean }) => (
    <Activity mode={isHidden ? 'hidden' : 'visible'}>
      <Viewer value={value} expanded />
    </Activity>
  )
  const screen = await render(<Tab value={source(20)} />)
  await vi.waitFor(isColoured)
  const other = `let other = true\n\n${source(30)}`
  await screen.rerender(<Tab isHidden value={source(20)} />)
  await screen.rerender(<Tab isHidden value={other} />)
  await screen.rerender(<Tab value={other} />)
  expect(
    lines()
      .map(({ textContent }) => textContent)
      .join('\n'),
  ).toBe(other)
  await vi.waitFor(isColoured)
  await screen.rerender(<Tab value={`${other}\nconst more = 1`} />)
  await vi.waitFor(isColoured)
  expect(lines().at(-1)!.children.length).toBeGreaterThan(2)
})

/** What a caller has each time after it handed in the next text. */
async function follow(texts: string[]): Promise<TokenLine[][]> {
  const service = new ShikiStreamService()
  const states: TokenLine[][] = []
  for (const text of texts) {
    const result = await service.highlightStreamingCode(text, 'typescript', 'github-light', 'me')
    states.push(applyHighlight(states.at(-1) ?? [], result))
  }
  service.dispose()
  return states
}

class BrokenWorker {
  onmessage?: (event: { data: unknown }) => void
  postMessage({ id, type }: { id: number; type: string }) {
    const data = type === 'init' ? { id, type: 'result' } : { id, type: 'error', error: 'broken' }
    queueMicrotask(() => this.onmessage?.({ data }))
  }
  terminate() {}
}
function RefusedWorker() {
  throw new Error('refused')
}

it.each([
  ['can not start', RefusedWorker],
  ['fails at every request', BrokenWorker],
])('colours as well when the worker %s', async (_, worker) => {
  const texts = ['const a', 'const a = `x\ny', 'const a = `x\ny`', 'const b = 1\n/* c', '', 'const a = 1']
  const expected = await follow(texts)
  expect(
    expected.map((lines) => lines.map((line) => line.map(({ content }) => content).join('')).join('\n')),
  ).toEqual(texts)
  vi.stubGlobal('Worker', worker)
  expect(await follow(texts)).toEqual(expected)
  vi.unstubAllGlobals()
})

it('gives all lines again to a caller that was forgotten while it waited', async () => {
  const service = new ShikiStreamService()
  const ask = () => service.highlightStreamingCode('const a = 1', 'typescript', 'github-light', 'me')
  const first = ask()
  service.cleanupTokenizers('me')
  const { lines: dropped } = await first
  expect(await ask()).toEqual({ lines: dropped, recall: -1 })
  expect(await ask()).toEqual({ lines: [], recall: 0 })
  service.dispose()
})

it('gives HTML in which the code is only text', async () => {
  const results: string[] = []
  function Reader() {
    const { highlightCode, shikiMarkdownIt } = useCodeStyle()
    void highlightCode('<b onclick="x">', 'html').then((html) => results.push(html))
    void shikiMarkdownIt('# A <i>b</i>\n\n```js\nlet a = "<b>"\n```\n\n[x](javascript:x)').then((html) =>
      results.push(html),
    )
    return null
  }
  await render(
    <Themed>
      <Reader />
    </Themed>,
  )
  await vi.waitFor(() => expect(results).toHaveLength(2))
  for (const html of results) {
    const { body } = new DOMParser().parseFromString(html, 'text/html')
    expect(body.querySelector('pre.shiki span')).not.toBeNull()
    expect(body.querySelector('b, i, [onclick], [href^="javascript"]')).toBeNull()
  }
})
