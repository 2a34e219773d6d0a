import { mainProcess } from '@renderer/services/testing'

import { createRef } from 'react'
import { expect, it, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'

import { preferenceService } from '@renderer/services/PreferenceService'

import { renderUi } from '../kit/testing'
import { RichEditor, type RichEditorHandle } from '.'
import { ActionMenu } from './blocks/ActionMenu'
import { findElementByLine } from './blocks/findElementByLine'

async function open(initialText: string) {
  const ref = createRef<RichEditorHandle>()
  const onChange = vi.fn<(getMarkdown: () => string) => void>()
  const view = await renderUi(
    <div style={{ height: 600 }}>
      <RichEditor ref={ref} initialText={initialText} onChange={onChange} />
    </div>,
  )
  ref.current!.focus()
  return { editor: ref.current!, onChange, close: () => view.unmount() }
}

it('says that the text has changed, and writes it when it is asked', async () => {
  const { onChange, close } = await open('* one\n* two\n\nEnd\n')
  await page.getByText('two').click()
  expect(onChange).not.toHaveBeenCalled()
  await userEvent.keyboard('{End}!')
  const [getMarkdown] = onChange.mock.lastCall!
  expect(getMarkdown()).toBe('* one\n* two!\n\nEnd\n')
  await close()
  expect(getMarkdown()).toBe('* one\n* two!\n\nEnd\n')
})

it.each([
  ['To-do list', 'x{Enter}y{Tab}', '- [ ] x\n  - [ ] y\n'],
  ['Code block', 'a*b{Enter}  c', '```\na*b\n  c\n```\n'],
  ['Table', 'a{Tab}b', '| a | b |  |\n| --- | --- | --- |\n|  |  |  |\n|  |  |  |\n'],
  ['Link', 'example.com{Enter}', '[example.com](https://example.com)\n'],
  ['Formula block', 'x^2{Enter}after', '$$\nx^2\n$$\n\nafter\n'],
  ['Picture', '{Tab}https://a.example/b.png{Enter}after', '![](https://a.example/b.png)\n\nafter\n'],
  ['Underline', 'x', '<u>x</u>\n'],
])('inserts from the menu: %s', async (name, keys, markdown) => {
  const { editor, onChange } = await open('')
  await userEvent.keyboard(`/${name.slice(0, 4)}`)
  await page.getByRole('option', { name, exact: false }).first().click()
  await userEvent.keyboard(keys)
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe(markdown)
  editor.setText(markdown)
  expect(editor.getMarkdown()).toBe(markdown)
})

it('counts the equations of a whole note', async () => {
  const equations = '$$\\begin{align} a \\\\ b \\end{align}$$\n\n'
  const { editor, close } = await open(equations + equations)
  const numbers = () => Array.from(document.querySelectorAll('.eqn-num'), ({ textContent }) => textContent)
  await expect.poll(numbers).toEqual(['(1)', '(2)', '(3)', '(4)'])
  editor.setText(`$$\\begin{equation} c \\end{equation}$$\n\n${equations}`)
  await expect.poll(numbers).toEqual(['(1)', '(2)', '(3)'])
  await close()
})

it.each(['Picture', 'Formula block', 'Table'])(
  'keeps what is selected when something is added: %s',
  async (name) => {
    const { editor } = await open('![cat](https://a.example/cat.png)\n')
    await userEvent.keyboard('{Control>}a{/Control}')
    await page.getByRole('button', { name, exact: true }).click()
    expect(editor.getMarkdown()).toContain('![cat](https://a.example/cat.png)')
  },
)

it.each([
  ['a quote in an item', '- a\n- b\n', '{Enter}/quote{Enter}x', '- a\n- b\n\n> x\n'],
  ['a second line in a heading', '# b\n', '{Shift>}{Enter}{/Shift}x', '# b\n\nx\n'],
  ['tasks in a list', '- b\n', '{Enter}{Tab}[[ ] c{Enter}d', '- b\n  - [ ] c\n  - [ ] d\n'],
  ['a task and a quote by wide signs', 'b\n', '{Enter}【】 c{Enter}{Enter}》 d', 'b\n\n- [ ] c\n\n> d\n'],
  ['a task that is done', 'b\n', '{Enter}- [[x] c', 'b\n\n- [x] c\n'],
  ['prices', 'b\n', ' R$5 e R$6, $7 (R$ 35), $8-$9', 'b R\\$5 e R\\$6, \\$7 (R\\$ 35), \\$8-\\$9\n'],
  ['a bold word behind another', 'b\n', " l'**énergie**, l'*onde*", "b l'**énergie**, l'*onde*\n"],
  ['a formula that begins with its dollars', 'b\n', '{Enter}$${Enter}x{Enter}c', 'b\n\n$$\nx\n$$\n\nc\n'],
  ['a formula before a digit', 'b\n', ' $x$2', 'b $x$ 2\n'],
  ['a formula with a price', 'b\n', ' $\\$5 x$', 'b $\\$5 x$\n'],
  [
    'a formula above which somebody deletes',
    '$$\nx\n$$\n\nb\n',
    '{Home}{Backspace}{ArrowRight}!',
    '$$\nx\n$$\n\n!b\n',
  ],
  [
    'a formula to which an arrow leads',
    'b\n\n$$\nx\n$$\n\n## c\n',
    '{ArrowDown}d',
    'b\n\n$$\nx\n$$\n\nd\n\n## c\n',
  ],
  [
    'a formula beside which a line begins',
    'b\n\n$$\nx\n$$\n',
    '{ArrowDown}{Shift>}{Enter}{/Shift}d',
    'b\n\n$$\nx\n$$\n\nd\n',
  ],
  ['a list whose first words are brought up', 'b\n\n- c\n  - d\n', '{Delete}!', 'b!c\n\n- \n  - d\n'],
  [
    'a list after Enter by mistake',
    '1. a\n2. b\n3. c\n',
    '{Enter}{Backspace}{Backspace}!',
    '1. a\n2. b!\n3. c\n',
  ],
  ['a text within a numbered list', '1. a\n2. b\n3. c\n', '{Enter}{Enter}d', '1. a\n2. b\n\nd\n\n3. c\n'],
  ['a list that goes on behind a text', '1. b\n\nc\n\n2. d\n', '{Enter}e', '1. b\n2. e\n\nc\n\n3. d\n'],
  [
    'a point below a quote in another',
    '- a\n  > b\n- c\n',
    '{Enter}{Enter}{Enter}d',
    '- a\n  > b\n- d\n- c\n',
  ],
  ['a point below a to-do that becomes a text', '- [x] a\n- b\n', '{Home}{Backspace}c', '- [x] a\n\ncb\n'],
  ['a text brought up into a list', '1. a\n2. b\n\nc\n\n3. d\n', '{Delete}!', '1. a\n2. b!c\n3. d\n'],
  [
    'tasks below a numbered point',
    '1. b\n2. c\n',
    '{Enter}{Tab}[[ ] d{Enter}{Enter}e',
    '1. b\n   - [ ] d\n2. e\n3. c\n',
  ],
  [
    'points below a task',
    '- [x] a\n  - b\n  - c\n',
    '{Shift>}{Tab}{Tab}{/Shift}!',
    '- [x] a\n- [ ] b!\n  - c\n',
  ],
  ['marks that are there already', 'b\n', '{Enter}- [[ ] c{Enter}- [[x] d', 'b\n\n- [ ] c\n- [x] d\n'],
  ['a task among points', '- a\n- b\n', '{Enter}[[ ] c', '- a\n- b\n\n- [ ] c\n'],
  [
    'a list of which all words are deleted',
    '- a\n- b\n\nc\n',
    '{Shift>}{Control>}{Home}{/Control}{/Shift}{Backspace}d',
    '- d\n\nc\n',
  ],
  [
    'a point that is deleted with those below it',
    '- a\n  - b\n- c\n',
    '{Shift>}{ArrowUp}{Home}{/Shift}{Backspace}d',
    '- d\n- c\n',
  ],
  ['points below another after Enter by mistake', '- b\n  - c\n', '{Enter}{Backspace}!', '- b!\n  - c\n'],
  ['sums behind a tab', '- a\n\nb\n', '{Tab}12 €{Enter}{Tab}c', '- a\n\nb\t12 €\n\nc\n'],
  ['a first point below another', '- b\n  - [x] c\n', '{Enter}{Tab}d', '- b\n  - [ ] d\n  - [x] c\n'],
  ['a quote whose paragraphs are joined', '> a\n>\n> b\n>\n> c\n', '{Home}{Backspace}!', '> a!b\n>\n> c\n'],
  [
    'the properties above the text',
    '---\na: 1\n---\n\nb\n',
    '{Home}{Backspace}{ArrowUp}c',
    '---\na: 1\n---\n\nc\n\nb\n',
  ],
  ['a text above which a formula is written', 'b\n', '{Control>}{Home}{/Control}$$x$$c', '$$\nx\n$$\n\ncb\n'],
  [
    'a formula in a line that becomes code',
    'b\n',
    ' $x$ c{Control>}{Home}{/Control}```js ',
    '```js\nb $x$ c\n```\n',
  ],
  ['a heading of two lines', 'b\n', '{Shift>}{Enter}{/Shift}c{Control>}{Home}{/Control}# ', '# b<br>c\n'],
  ['a formula block and what follows it', 'b\n', '{Enter}$$x$$c', 'b\n\n$$\nx\n$$\n\nc\n'],
])('keeps what is typed as it will be read again: %s', async (_, text, keys, markdown) => {
  const { onChange } = await open(text)
  await page.getByText('b', { exact: true }).click()
  await userEvent.keyboard(`{End}${keys}`)
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe(markdown)
})

it('leaves a property alone that is added a second time', async () => {
  const note = '---\ntags: [a, b]\n---\n\ntext\n'
  const { editor } = await open(note)
  await page.getByRole('button', { name: 'Add a property' }).click()
  await userEvent.keyboard('tags{Enter}')
  await expect.element(page.getByRole('button', { name: 'Add a property' })).toBeVisible()
  expect(editor.getMarkdown()).toBe(note)
})

it('has one stop for Tab in all its buttons', async () => {
  await open('text\n')
  const focused = () => document.activeElement?.getAttribute('aria-label')
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  expect(focused()).toBe('Bold')
  await userEvent.keyboard('{ArrowRight}{ArrowRight}{Tab}{Shift>}{Tab}{/Shift}')
  expect(focused()).toBe('Underline')
  await userEvent.keyboard('{End}')
  expect(focused()).toBe('Inline formula')
})

it.each([
  ['formula', '$$\nx\n$$\n', () => page.getByTestId('note').element().querySelector('.math-display')!],
  ['link', '[word](#there)\n', () => page.getByRole('button', { name: 'Link', exact: true })],
])('leaves the focus with what is pressed beside an open %s', async (_, text, findOpener) => {
  await renderUi(
    <div data-testid="note">
      <input aria-label="Elsewhere" />
      <RichEditor initialText={text} />
    </div>,
  )
  await userEvent.click(findOpener())
  await expect.element(page.getByRole('dialog')).toBeVisible()
  const elsewhere = page.getByLabelText('Elsewhere')
  await elsewhere.click()
  await expect.poll(() => page.getByRole('dialog').elements()).toHaveLength(0)
  await expect.element(elsewhere).toHaveFocus()
})

it('goes on with the text after a click far below it', async () => {
  const { onChange } = await open('One\n')
  await page.getByRole('textbox').click({ position: { x: 200, y: 400 } })
  await userEvent.keyboard('!')
  expect(onChange.mock.lastCall?.[0]()).toBe('One!\n')
})

it('goes from one formula to the next with one press, and then on with the text behind it', async () => {
  const { onChange } = await open('$a$ and $b$\n')
  const formulas = document.querySelectorAll('.math-inline')
  await userEvent.click(formulas[0]!)
  const field = page.getByRole('textbox', { name: 'Formula' })
  await expect.element(field).toHaveValue('a')
  await userEvent.click(formulas[1]!)
  await expect.element(field).toHaveValue('b')
  await userEvent.keyboard('{End}c')
  await expect.element(field).toHaveValue('bc')
  await userEvent.keyboard(' {Enter}, so')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('$a$ and $bc$, so\n')
  await userEvent.click(formulas[0]!)
  await field.fill('')
  await userEvent.keyboard('{Enter}Now')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('Now and $bc$, so\n')
  await userEvent.keyboard('{End}{ArrowLeft>5/}{Enter}')
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('2{Enter}!')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('Now and $2bc$!, so\n')
})

it('goes on at the same place when another window has written into the note', async () => {
  const { editor, onChange } = await open('# Plan\n\nwalls\n\ndoors\n')
  await page.getByText('walls').click()
  await userEvent.keyboard('{End}')
  editor.setText('# A new plan\n\nfloors\n\nwalls\n\ndoors and more\n')
  await userEvent.keyboard('!')
  await expect
    .poll(() => onChange.mock.lastCall?.[0]())
    .toBe('# A new plan\n\nfloors\n\nwalls!\n\ndoors and more\n')
})

it('goes to both ends of a note, past what is not text', async () => {
  const { onChange } = await open('---\ntitle: Plan\n---\n\n**bold** text\n\nLast one\n')
  await userEvent.keyboard('{Control>}{End}{/Control}!{Control>}{Home}{/Control}Very ')
  await expect
    .poll(() => onChange.mock.lastCall?.[0]())
    .toBe('---\ntitle: Plan\n---\n\n**Very bold** text\n\nLast one!\n')
  await userEvent.keyboard('{Control>}{Shift>}{End}{/Shift}{/Control}Gone')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toContain('Very Gone')
})

type Input = readonly [method: 'dispatchKeyEvent' | 'imeSetComposition' | 'insertText', event: object]

const press = (key: string, windowsVirtualKeyCode: number, more?: object): Input => [
  'dispatchKeyEvent',
  { type: 'keyDown', key, windowsVirtualKeyCode, ...more },
]
/** A key through an input method, or one that writes by itself what isn't on most keyboards. */
const write = (text: string): Input => press(text, 229, { text })
/** A key of an input method, which shows what it has so far. */
const compose = (text: string): Input[] => [
  press('Process', 229, { code: 'KeyN' }),
  ['imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length }],
]
const RIGHT = press('ArrowRight', 39)
const NEXT_LINE = [press('End', 35), press('Enter', 13, { text: '\r' })]
const ALL = press('a', 65, { modifiers: 2 })
const HELLO = [...compose('n'), ...compose('ni'), ['insertText', { text: '你' }], ...compose('好')] as Input[]

it.each<[string, string, Input[], string]>([
  ['a letter of two units', 'abc\n', [write('😀'), write('!')], '😀!abc\n'],
  ['a key that writes two letters', 'abc\n', [write('لا'), write('!')], 'لا!abc\n'],
  ['a letter of two units, over several blocks', '# abc\n\ndef\n', [ALL, write('😀'), write('!')], '😀!\n'],
  [
    'a key through an input method, right after an arrow',
    'abc\n',
    [RIGHT, write('é'), write('!')],
    'aé!bc\n',
  ],
  ['an input method, right after Enter', 'abc\n', [...NEXT_LINE, ...HELLO], 'abc\n\n你好\n'],
  ['an input method, right after an arrow to a formula', '$x$ abc\n', [RIGHT, ...HELLO], '$x$你好 abc\n'],
])('writes whole keys where the cursor is: %s', async (_, text, keys, markdown) => {
  const { onChange } = await open(text)
  const sent = keys.map(([method, event]) => cdp().send(`Input.${method}`, event as never))
  // Keys that come while the page is busy are handled in one go.
  for (const end = performance.now() + 200; performance.now() < end;);
  await Promise.all(sent)
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe(markdown)
})

it('pastes Markdown also while an input method writes', async () => {
  const { onChange } = await open('```\n```\n')
  for (const [method, event] of compose('ni')) await cdp().send(`Input.${method}`, event as never)
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'a\nb')
  clipboardData.setData('text/html', '<p>a</p><p>b</p>')
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  document.activeElement!.dispatchEvent(paste)
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('```\nnia\nb\n```\n')
})

/** Something of everything, and links that no browser would follow. */
const MIXED = `---
tags: [one]
---

# A *new* plan

One **bold** \`code\` [link](../Other.md "Title") and [another](obsidian://open?vault=a), $x^2$,
<kbd>Ctrl</kbd> ![Beach](pic.png) end.\x20\x20
Next

3. three
4. four
   - [x] done
   - [ ] open

| a | b |
| :--- | ---: |
| **c** | d<br>e |

\`\`\`js
let a  = 1

b()
\`\`\`

$$
E = mc^2
$$

<div>source</div>
`

/** With a clipboard of one's own: all test pages share that of the browser. */
const withClipboard = (clipboardData: DataTransfer, kind: 'cut' | 'copy' | 'paste') =>
  document.activeElement!.dispatchEvent(
    new ClipboardEvent(kind, { clipboardData, bubbles: true, cancelable: true }),
  )

it('cuts and pastes a whole note without losing anything', async () => {
  const { onChange } = await open(MIXED)
  const clipboard = new DataTransfer()
  await userEvent.keyboard('{Control>}a{/Control}')
  withClipboard(clipboard, 'cut')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('')
  withClipboard(clipboard, 'paste')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe(MIXED)
})

const OFFICE = '<meta name="generator" content="LibreOffice 7.4.7.2 (Linux)"/>'

it('takes from office programs the text as Markdown, and not its picture', async () => {
  const { onChange } = await open('')
  const clipboard = new DataTransfer()
  clipboard.setData('text/html', `${OFFICE}<p># Plan</p><ol><li><p><b>a</b></p></ol>`)
  clipboard.setData('text/plain', '# Plan\n\n1. a')
  clipboard.items.add(new File(['x'], 'image.png', { type: 'image/png' }))
  withClipboard(clipboard, 'paste')
  await expect.poll(() => onChange.mock.lastCall?.[0]().trim()).toBe('# Plan\n\n1. a')
})

it('pastes cells of a spreadsheet over those of a table, and takes them back in one step', async () => {
  const text = '| a | b |\n| --- | --- |\n| c | d |\n'
  const { onChange } = await open(text)
  await page.getByRole('cell', { name: 'c', exact: true }).click()
  const clipboard = new DataTransfer()
  const html = '<table><tr><td>1</td><td>2</td></tr><tr><td>3</td><td>4</td></tr></table>'
  clipboard.setData('text/html', OFFICE + html)
  clipboard.setData('text/plain', '1\t2\n3\t4\n')
  withClipboard(clipboard, 'paste')
  await expect
    .poll(() => onChange.mock.lastCall?.[0]())
    .toBe('| a | b |\n| --- | --- |\n| 1 | 2 |\n| 3 | 4 |\n')
  expect(document.querySelectorAll('th')).toHaveLength(2)
  await userEvent.keyboard('!')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toContain('| 1 | 2 |\n| 3 | 4! |\n')
  await userEvent.keyboard('{Control>}zz{/Control}')
  expect(onChange.mock.lastCall![0]()).toBe(text)
})

it('copies a sign that was written, and none with the words of a task', async () => {
  await open('☑ done\n\n- [x] task\n')
  const clipboard = new DataTransfer()
  const said = []
  for (const keys of ['{Control>}{Home}{/Control}', '{ArrowDown}']) {
    await userEvent.keyboard(`${keys}{Home}{Shift>}{End}{/Shift}`)
    withClipboard(clipboard, 'copy')
    said.push(clipboard.getData('text/plain'))
  }
  expect(said).toEqual(['☑ done', 'task'])
})

it('undoes a sentence or a line, whoever writes without a pause', async () => {
  const { onChange } = await open('')
  await userEvent.keyboard('One. Two!{Enter}Three')
  const texts = []
  for (let left = 3; left > 0; left--) {
    await userEvent.keyboard('{Control>}z{/Control}')
    texts.push(onChange.mock.lastCall![0]().trim())
  }
  expect(texts).toEqual(['One. Two!', 'One.', ''])
})

it('pastes formulas as models write them', async () => {
  const { onChange } = await open('')
  const clipboard = new DataTransfer()
  clipboard.setData('text/plain', 'So \\(x\\) is [1]:\n\n\\[\ny\n\\]')
  withClipboard(clipboard, 'paste')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('So $x$ is [1]:\n\n$$\ny\n$$\n')
})

it('finds nothing in what is pasted that was not there', async () => {
  const { onChange } = await open('')
  const clipboard = new DataTransfer()
  const text = '见https://example.com/docs。然后用`Array.map()`，谢谢。'
  clipboard.setData('text/plain', text)
  withClipboard(clipboard, 'paste')
  await expect.poll(() => onChange.mock.lastCall?.[0]().trim()).toBe(text)
})

it('puts points of a step back where they were cut', async () => {
  const note = '1. One\n   - Salt\n   - Pepper\n2. Two\n'
  const { onChange } = await open(note)
  await page.getByText('Salt').click()
  await userEvent.keyboard('{Home}{Shift>}{ArrowDown}{End}{/Shift}')
  const clipboard = new DataTransfer()
  withClipboard(clipboard, 'cut')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).not.toContain('Salt')
  withClipboard(clipboard, 'paste')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe(note)
})

it('takes back a pasted list, and nothing is left of it', async () => {
  const { onChange } = await open('One\n')
  await userEvent.keyboard('{End}{Enter}')
  const clipboard = new DataTransfer()
  clipboard.setData('text/plain', '- Oil\n- Rice')
  withClipboard(clipboard, 'paste')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toContain('Rice')
  await userEvent.keyboard('{Control>}z{/Control}!')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toMatch(/^One\n*!\n$/)
})

it.each(['Formula block', 'Picture'])(
  'writes below a new block, not into the heading after it: %s',
  async (name) => {
    const { onChange } = await open('One\n\n## Two\n')
    await page.getByText('One').click()
    await userEvent.keyboard(`{End}{Enter}/${name.slice(0, 4)}`)
    await page.getByRole('option', { name, exact: false }).first().click()
    await userEvent.keyboard(
      name === 'Picture' ? '{Tab}https://a.example/b.png{Enter}after' : 'x{Enter}after',
    )
    await expect.poll(() => onChange.mock.lastCall?.[0]()).toMatch(/\n\nafter\n\n## Two\n$/)
  },
)

it('puts cut blocks above the heading at whose beginning they are pasted', async () => {
  const { onChange } = await open('# One\n\nText\n\n## Two\n\n- a\n  - b\n\n> said\n')
  const clipboard = new DataTransfer()
  await page.getByText('Two').click({ position: { x: 1, y: 8 } })
  await userEvent.keyboard('{Shift>}{Control>}{End}{/Control}{/Shift}')
  withClipboard(clipboard, 'cut')
  await page.getByText('One').click({ position: { x: 1, y: 8 } })
  withClipboard(clipboard, 'paste')
  await expect
    .poll(() => onChange.mock.lastCall?.[0]())
    .toMatch(/^## Two\n\n- a\n  - b\n\n> said\n\n+# One\n\nText\n/)
})

it('puts a pasted block above the heading at whose beginning the cursor is', async () => {
  const { onChange } = await open('# One\n')
  const clipboard = new DataTransfer()
  clipboard.setData('text/plain', '```\ncode\n```')
  withClipboard(clipboard, 'paste')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('```\ncode\n```\n\n# One\n')
})

it.each(['# Two\n\n## Three\n', '1. One\n2. Two\n\n## Three\n', '- [ ] One\n- [x] Two\n- [ ] Three\n'])(
  'gives back a line that is cut and pasted where it was: %j',
  async (text) => {
    const { editor, onChange } = await open(text)
    const clipboard = new DataTransfer()
    await page
      .getByText('Two')
      .last()
      .click({ position: { x: 1, y: 8 } })
    await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
    withClipboard(clipboard, 'cut')
    await expect.poll(() => onChange.mock.lastCall?.[0]()).not.toContain('Two')
    withClipboard(clipboard, 'paste')
    expect(editor.getMarkdown()).toBe(text)
  },
)

it.each(['| a | b |\n| --- | --- |\n| c | d |', '```\ncode\n```', 'So\n\n$$\nx\n$$'])(
  'goes on below what is pasted: %s',
  async (pasted) => {
    const { onChange } = await open('One\n\n## Two\n')
    await page.getByText('One').click()
    await userEvent.keyboard('{End}{Enter}')
    const clipboard = new DataTransfer()
    clipboard.setData('text/plain', pasted)
    withClipboard(clipboard, 'paste')
    await userEvent.keyboard('after')
    await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe(`One\n\n${pasted}\n\nafter\n\n## Two\n`)
  },
)

it('copies paragraphs, lists and tables as plain lines and cells for programs without formats', async () => {
  await open(
    'Hello\n\nHow are\nyou?\n\n- one\n  - two $x$\n- three\n\n| a | b |\n| - | - |\n| c<br>d | e |\n\n1. so\n2. on\n3. then\n',
  )
  await expect.poll(() => document.querySelector('.katex')).not.toBeNull()
  await userEvent.keyboard('{Control>}a{/Control}')
  const clipboard = new DataTransfer()
  withClipboard(clipboard, 'copy')
  expect(clipboard.getData('text/plain').trim()).toBe(
    'Hello\n\nHow are\nyou?\n\n- one\n  - two $x$\n- three\n\na\tb\nc d\te\n\n1. so\n2. on\n3. then',
  )
  expect(clipboard.getData('text/html')).toContain('>$x$</span>')
  await page.getByText('on', { exact: true }).click()
  const said = []
  for (const keys of ['{Home}{Shift>}{End}{/Shift}', '{Home}{Shift>}{ArrowDown}{End}{/Shift}']) {
    await userEvent.keyboard(keys)
    withClipboard(clipboard, 'copy')
    said.push(clipboard.getData('text/plain'))
  }
  expect(said).toEqual(['on', '1. on\n2. then'])
})

it('leaves letters to the browser while it checks the spelling, which it does where it writes itself', async () => {
  const { onChange } = await open('')
  mainProcess.setPreference('app.spell_check.enabled', true)
  await expect.poll(() => preferenceService.peek('app.spell_check.enabled')).toBe(true)
  const onInput = vi.fn()
  document.addEventListener('input', onInput, { once: true })
  await userEvent.keyboard('wrng')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('wrng\n')
  expect(onInput).toHaveBeenCalled()
})

it('formats what is typed between signs, and leaves multiplications alone', async () => {
  const { onChange } = await open('')
  await userEvent.keyboard('2 * 3 * 4, 3 ~~ 4 ~~ 5, **so** and *so*, 很**好**的 __/__{Enter}长*宽*高')
  await expect
    .poll(() => onChange.mock.lastCall?.[0]())
    .toBe('2 * 3 * 4, 3 ~~ 4 ~~ 5, **so** and *so*, 很**好**的 __/__\n\n长\\*宽\\*高\n')
})

it('begins a list with 1 or where one above ended, and leaves dates alone', async () => {
  const { onChange } = await open('')
  await userEvent.keyboard('12. May{Enter}1. a{Enter}b{Enter}{Enter}Then{Enter}3. c')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('12\\. May\n\n1. a\n2. b\n\nThen\n\n3. c\n')
})

it('makes a link of what is written like one', async () => {
  const { onChange } = await open('')
  await userEvent.keyboard('See [[the docs](https://a.example/b_c), a[[1](x) and more')
  await expect
    .poll(() => onChange.mock.lastCall?.[0]())
    .toBe('See [the docs](https://a.example/b_c), a\\[1\\](x) and more\n')
})

it('makes footnotes of what is written like them', async () => {
  const { onChange } = await open('')
  await userEvent.keyboard('It is so[[^1].{Enter}[[^1]: See there.')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('It is so[^1].\n\n[^1]: See there.\n')
  expect(document.querySelectorAll('.note-text sup')).toHaveLength(2)
})

it('takes back what was done in a note also after a look at another one', async () => {
  const onChange = vi.fn<(getMarkdown: () => string) => void>()
  const show = (text: string, notePath: string) =>
    renderUi(<RichEditor initialText={text} notePath={notePath} onChange={onChange} />)
  const first = await show('All my words\n', '/notes/A.md')
  await page.getByText('All my words').click()
  await userEvent.keyboard('{Control>}a{/Control}x')
  await first.unmount()
  const other = await show('other\n', '/notes/B.md')
  await other.unmount()
  await show('x\n', '/notes/A.md')
  await page.getByText('x', { exact: true }).click()
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('All my words\n')
})

it('shows pictures that lie beside the note', async () => {
  window.api.file = { addressOf: (url: string) => `${url}?key` } as typeof window.api.file
  await renderUi(<RichEditor initialText="![Beach](./pic.png)" notePath="/notes/Day.md" />)
  await expect
    .poll(() => document.querySelector('img[alt=Beach]')?.getAttribute('src'))
    .toBe('file:///notes/pic.png?key')
})

it('aligns the cells of a new row as those above', async () => {
  await open('| a | b |\n| --- | ---: |\n| c | 12 |\n')
  await page.getByText('12').click()
  await userEvent.keyboard('{Tab}d{Tab}34')
  await expect
    .poll(() => getComputedStyle(page.getByRole('cell', { name: '34' }).element()).textAlign)
    .toBe(getComputedStyle(page.getByRole('cell', { name: '12' }).element()).textAlign)
  expect(getComputedStyle(page.getByRole('cell', { name: '12' }).element()).textAlign).toBe('right')
})

it('deletes the row of a table in which somebody writes', async () => {
  const { onChange } = await open('| a | b |\n| --- | --- |\n| c | d |\n| e | f |\n')
  await page.getByText('d', { exact: true }).click()
  await page.getByRole('button', { name: 'Row actions' }).click()
  await page.getByText('Delete row').click()
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('| a | b |\n| --- | --- |\n| e | f |\n')
})

it.each([
  ['Row actions', 'Insert row below', '| c | d |\n| x |  |\n'],
  ['Row actions', 'Insert row above', '| x |  |\n| c | d |\n'],
  ['Column actions', 'Insert column after', '| a | b | x |\n'],
])('writes in the new cells of a table, not over the old ones: %s, %s', async (menu, name, markdown) => {
  const { onChange } = await open('| a | b |\n| --- | --- |\n| c | d |\n')
  await page.getByText('d', { exact: true }).click()
  await page.getByRole('button', { name: menu }).click()
  await page.getByText(name).click()
  await userEvent.keyboard('x')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toContain(markdown)
})

it('has only lines of text in a table, as Markdown does', async () => {
  const { onChange } = await open('| a | b |\n| - | - |\n| c | d |\n')
  await page.getByText('c', { exact: true }).click()
  await userEvent.keyboard('{Home}- {End}: ')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', '# one\n\n- two')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  expect(onChange.mock.lastCall![0]()).toContain('\n| \\- c: # one<br>\\- two | d |\n')
})

it('keeps the lines that Enter begins in a cell of a table', async () => {
  const { onChange } = await open('| a | b |\n| - | - |\n| c | d |\n')
  await page.getByText('c', { exact: true }).click()
  await userEvent.keyboard('{End}{Enter}e')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toContain('| c<br>e | d |')
})

it('tells screen readers which empty cell Tab leads to', async () => {
  await open('| a | b |\n| - | - |\n| c |  |\n')
  await page.getByText('c', { exact: true }).click()
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByText('Row 2, column 2')).toBeInTheDocument()
})

it('keeps the menu of a table within the window', async () => {
  await renderUi(
    <ActionMenu
      show
      position={{ x: innerWidth, y: innerHeight }}
      items={[{ key: 'a', label: 'Delete row', onClick() {} }]}
      onClose={() => {}}
    />,
  )
  await expect.element(page.getByText('Delete row')).toBeInViewport({ ratio: 1 })
})

it('stays at a line that was searched for, and not where one was before', async () => {
  const { editor } = await open(Array.from({ length: 100 }, (_, at) => `Line ${at}.\n\n`).join(''))
  await Promise.all([
    editor.goTo({ line: 181, top: 100 }),
    editor.scrollToLine(21, { lineContent: 'Line 10.' }),
  ])
  await expect.element(page.getByText('Line 10.')).toBeInViewport()
})

it('finds the row of a table that was searched for, and not a line above with one of its words', () => {
  const note = document.createElement('div')
  note.innerHTML = '<p>Owner: Ann</p><p></p><table><tr><td>May</td><td>Owner</td></tr></table><p>Owner</p>'
  expect(findElementByLine(note, 3, '| May | Owner |', 12)?.tagName).toBe('TABLE')
})

it('hands links of a note that is read to the page, and leads the window nowhere', async () => {
  const onOpenLink = vi.fn()
  await renderUi(
    <RichEditor initialText="See [Monday](../Monday.md)" editable={false} onOpenLink={onOpenLink} />,
  )
  const isHeld = vi.fn()
  const hold = (event: MouseEvent) => {
    isHeld(event.defaultPrevented)
    event.preventDefault() // Otherwise this very page would go there.
  }
  window.addEventListener('click', hold, { once: true })
  await page.getByText('Monday').click()
  expect(onOpenLink).toHaveBeenCalledExactlyOnceWith('../Monday.md')
  expect(isHeld).toHaveBeenCalledWith(true)
})

it('goes on with the text after a link was followed by mouse', async () => {
  const onOpenLink = vi.fn()
  const onChange = vi.fn<(getMarkdown: () => string) => void>()
  const initialText = 'See [Monday](../Monday.md) first'
  await renderUi(<RichEditor initialText={initialText} onOpenLink={onOpenLink} onChange={onChange} />)
  await userEvent.keyboard('{Control>}')
  await page.getByText('Monday').click()
  await userEvent.keyboard('{/Control}!')
  expect(onOpenLink).toHaveBeenCalledExactlyOnceWith('../Monday.md')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toMatch(/^See .*!.* first/)
})

it('follows the link in which the cursor stands, by keyboard', async () => {
  const onOpenLink = vi.fn()
  await renderUi(<RichEditor initialText="See [Monday](../Monday.md)" onOpenLink={onOpenLink} />)
  await page.getByText('Monday').click()
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  expect(onOpenLink).toHaveBeenCalledExactlyOnceWith('../Monday.md')
})

it('shows images from the web when they are asked for, and at once where the user has put them in', async () => {
  const { editor } = await open('![Beach](https://a.example/1.png) ![](//b.example/2.png)\n')
  const sources = () =>
    [...document.querySelectorAll('.note-text img:not(.ProseMirror-separator)')].map((image) =>
      image.getAttribute('src'),
    )
  const waiting = page.getByRole('button', { name: /\.example/ })
  await expect.element(waiting.first()).toHaveTextContent('Beacha.example')
  expect(sources()).toEqual([])
  await waiting.first().click()
  await expect.poll(sources).toEqual(['https://a.example/1.png', '//b.example/2.png'])
  editor.setText('![Beach](https://a.example/1.png) ![](https://d.example/4.png)\n')
  await expect.poll(sources).toEqual(['https://a.example/1.png'])
  await expect.element(waiting).toHaveAccessibleName(/^Picture/)
})

it('goes the way of Arabic in its lists and tables, but not in its formulas', async () => {
  await open('- المعادلة $a = b$\n\n| أ | ب |\n| --- | --- |\n| ج | د |\n')
  await expect.poll(() => document.querySelectorAll('.katex-html .mathnormal')).toHaveLength(2)
  const places = (selector: string) =>
    [...document.querySelectorAll(selector)].map((element) => element.getBoundingClientRect().x)
  const [a, b] = places('.katex-html .mathnormal')
  expect(a).toBeLessThan(b!)
  const [first, second] = places('th')
  expect(first).toBeGreaterThan(second!)
  expect(getComputedStyle(document.querySelector('.note-text li')!).direction).toBe('rtl')
})

it('finds words without their accents, also with a bold letter, and replaces them in one step', async () => {
  const { onChange } = await open('Το παι**δί** και το [παιδί](a.md)\nτης\n\n`παιδιά`\n')
  await userEvent.keyboard('{Control>}f{/Control}παιδι')
  await expect.element(page.getByRole('status')).toHaveTextContent('1/3')
  await userEvent.keyboard(' της')
  await expect.element(page.getByRole('status')).toHaveTextContent('1/1')
  // The third one is another word, and would be replaced unseen.
  await page.getByRole('textbox', { name: 'Search' }).fill('παιδί')
  await page.getByRole('textbox', { name: 'Replace' }).fill('νέο')
  await page.getByRole('button', { name: 'Replace all' }).click()
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toBe('Το νέο και το [νέο](a.md)\nτης\n\n`παιδιά`\n')
  await userEvent.keyboard('{Control>}z{/Control}{Escape}')
  await expect
    .poll(() => onChange.mock.lastCall?.[0]())
    .toBe('Το παι**δί** και το [παιδί](a.md)\nτης\n\n`παιδιά`\n')
})

it('goes on where one reads, also beside a line that has no text', async () => {
  const { editor, onChange } = await open(`${'Above\n\n'.repeat(40)}---\n\nHere\n\n${'Below\n\n'.repeat(40)}`)
  document.querySelector('hr')!.scrollIntoView()
  editor.writeInSight()
  await userEvent.keyboard('!')
  await expect.poll(() => onChange.mock.lastCall?.[0]()).toContain('---\n\nHere!\n')
})
