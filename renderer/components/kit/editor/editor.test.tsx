import { Activity, createRef, useState } from 'react'
import { expect, it, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'

import { CodeEditor, type CodeEditorHandle } from '..'
import { renderUi } from '../testing'

const text = page.getByRole('textbox')
const lines = (count: number, end: string) =>
  Array.from({ length: count }, (_, index) => `line ${index + 1}`).join(end)

it('opens 20,000 lines with Windows line ends, and saves only what was edited', async () => {
  // One line of the file ends differently, and stays so.
  const file = lines(20_000, '\r\n').replace('line 9\r\n', 'line 9\n')
  const onSave = vi.fn()
  const onChange = vi.fn()
  await renderUi(
    <CodeEditor value={file} language="txt" height="300px" onSave={onSave} onChange={onChange} />,
  )
  await expect.element(page.getByText('line 2', { exact: true })).toBeVisible()
  expect(document.querySelectorAll('.cm-line').length).toBeLessThan(200)

  await text.click({ position: { x: 200, y: 12 } })
  await userEvent.keyboard('{Control>}{Home}{/Control}new{Enter}{Control>}s{/Control}')
  expect(onSave).toHaveBeenCalledExactlyOnceWith(`new\r\n${file}`)
  expect(onChange).toHaveBeenLastCalledWith(`new\r\n${file}`)
})

it('follows a new value without losing the place or the way back', async () => {
  const onChange = vi.fn()
  function Followed() {
    const [value, setValue] = useState('one')
    return (
      <>
        {/* Doesn't take the focus. */}
        <p onMouseDown={(event) => event.preventDefault()} onClick={() => setValue('zero\none!')}>
          Load
        </p>
        <CodeEditor value={value} language="txt" onChange={onChange} />
      </>
    )
  }
  await renderUi(<Followed />)
  await text.click()
  await userEvent.keyboard('{End}!')
  await expect.poll(() => onChange.mock.lastCall).toEqual(['one!'])
  await page.getByText('Load').click()
  await expect.element(text).toHaveTextContent('zeroone!')
  await userEvent.keyboard('?')
  await expect.poll(() => onChange.mock.lastCall).toEqual(['zero\none!?'])
  // What came from outside is no step of the user's.
  await userEvent.keyboard('{Control>}zzz{/Control}')
  await expect.poll(() => onChange.mock.lastCall).toEqual(['zero\none'])
})

it('shows a text from the disk also where that is the first one again', async () => {
  const onChange = vi.fn()
  function Loaded() {
    const [loads, setLoads] = useState(1)
    return (
      <>
        <button onClick={() => setLoads(loads + 1)}>Load</button>
        <CodeEditor value="first" loads={loads} language="txt" onChange={onChange} />
      </>
    )
  }
  await renderUi(<Loaded />)
  await text.click()
  await userEvent.keyboard('{End} mine')
  await expect.element(text).toHaveTextContent('first mine')
  await page.getByText('Load').click()
  await expect.element(text).not.toHaveTextContent('mine')
})

it.each([
  ['python', 'def f():\n    a = 1', '    b'],
  ['python', 'def f():\n  a = 1', '  b'],
  ['go', 'func f() {', '\tb'],
])('goes on as far in as the code is, in %s: %j', async (language, code, next) => {
  const onChange = vi.fn()
  await renderUi(<CodeEditor value={code} language={language} onChange={onChange} />)
  // The grammar comes a little later.
  await expect.element(page.getByText(/^(def|func)$/)).toBeVisible()
  await text.click()
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}b')
  await expect.poll(() => onChange.mock.lastCall).toEqual([`${code}\n${next}`])
})

it('keeps text and history while its tab is hidden', async () => {
  function Tab() {
    const [isShown, setIsShown] = useState(true)
    return (
      <>
        <button onClick={() => setIsShown(!isShown)}>Toggle</button>
        <Activity mode={isShown ? 'visible' : 'hidden'}>
          {/* Who hears of each change need not hand it back. */}
          <CodeEditor value="draft" language="txt" onChange={() => {}} />
        </Activity>
      </>
    )
  }
  await renderUi(<Tab />)
  await text.click()
  await userEvent.keyboard('{End} two')
  const toggle = page.getByRole('button', { name: 'Toggle' })
  await toggle.click()
  await toggle.click()
  await expect.element(text).toHaveTextContent('draft two')
  await text.click()
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.element(text).not.toHaveTextContent('two')
})

it('brings a line into view and flashes it', async () => {
  const editor = createRef<CodeEditorHandle>()
  await renderUi(
    <>
      {/* Or else the flash may be over before anyone looks. */}
      <style>{'* { animation-play-state: paused !important }'}</style>
      <CodeEditor ref={editor} value={lines(3000, '\n')} language="txt" height="200px" readOnly />
    </>,
  )
  await expect.element(page.getByText('line 2', { exact: true })).toBeVisible()
  editor.current!.scrollToLine(2500, { highlight: true })
  await expect.element(page.getByText('line 2500')).toHaveClass('animation-locate-highlight')
  editor.current!.scrollToLine(99_999)
  await expect.element(page.getByText('line 3000')).toBeInViewport()
  editor.current!.scrollToLine(0)
  await expect.element(page.getByText('line 1', { exact: true })).toBeInViewport()
})

it('colours the text and marks mistakes in JSON', async () => {
  await renderUi(<CodeEditor value={'{"a": 1,}'} language="json" options={{ lint: true }} />)
  await vi.waitFor(() => expect(document.querySelector('[class*=cm-lint]')).not.toBeNull())
  const colourOf = (locator: Locator) => getComputedStyle(locator.element()).color
  await expect.poll(() => colourOf(page.getByText('"a"'))).not.toBe(colourOf(text))
})

it.each([
  ['markdown', 'rtl'],
  ['javascript', 'ltr'],
])('has Arabic lines begin where their letters do, in %s', async (language, direction) => {
  await renderUi(<CodeEditor value={'// مرحبا!\nHello'} language={language} />)
  await expect.element(page.getByText('Hello')).toBeVisible()
  const found = [...document.querySelectorAll('.cm-line')].map((line) => getComputedStyle(line).direction)
  expect(found).toEqual([direction, 'ltr'])
})
