import { mainProcess } from '@renderer/services/testing'

import { useState } from 'react'
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render, renderHook } from 'vitest-browser-react'

import i18n from '@renderer/i18n'

import { Checkbox, Popover, PopoverContent, PopoverTrigger } from '@renderer/components/kit'
import { useTheme } from '@renderer/hooks/useTheme'
import { preferenceService } from '@renderer/services/PreferenceService'

import { ThemeProvider } from './theme/ThemeProvider'
import { tryStyles } from './theme/tryStyles'
import { LEGACY_CUSTOM_CSS_MARKER, useCustomCss } from './theme/useCustomCss'
import { EditMenu } from './window/EditMenu'
import { prepareWindow } from './window/prepareWindow'
import { useLanguageSync } from './window/useLanguageSync'
import { WindowFatalFallback } from './window/WindowFatalFallback'
import { WindowShell } from './window/WindowShell'

const root = document.documentElement
const systemTheme = Promise.withResolvers<'light' | 'dark'>()

beforeAll(async () => {
  mainProcess.answer('system.get_native_theme', () => systemTheme.promise)
  mainProcess.preferences['ui.theme_mode'] = 'sepia' as 'system'
  await prepareWindow({ preference: 'all' })
})

it("goes from the system's theme to light, dark and back, whatever was stored", async () => {
  const { result } = await renderHook(useTheme, { wrapper: ThemeProvider })
  await vi.waitFor(() => expect(mainProcess.preferences['ui.theme_mode']).toBe('system'))
  const next = async (settedTheme: string, theme: string) => {
    result.current.toggleTheme()
    await vi.waitFor(() => expect(result.current).toMatchObject({ settedTheme, theme }))
    expect([root.className, document.body.className]).toEqual([theme, theme])
  }
  await next('light', 'light')
  await next('dark', 'dark')
  // The system answers when nobody wants to know any more.
  systemTheme.resolve('light')
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(result.current.theme).toBe('dark')
  await next('system', 'light')
  mainProcess.emit('system.native_theme_updated', 'dark')
  await vi.waitFor(() => expect(root.className).toBe('dark'))
})

it.runIf(navigator.platform.startsWith('Linux'))(
  'pastes what was selected by a middle click into a field, but not beside it',
  async () => {
    await render(
      <>
        <input aria-label="Message" defaultValue="secret" />
        <button onMouseDown={(event) => event.preventDefault()}>Tab</button>
      </>,
    )
    const message = page.getByRole('textbox')
    await message.tripleClick()
    await userEvent.keyboard('{Delete}')
    await page.getByRole('button').click({ button: 'middle' })
    await expect.element(message).toHaveValue('')
    await message.click({ button: 'middle' })
    await expect.element(message).toHaveValue('secret')
  },
)

it('selects all of the text that somebody has clicked in or opened from a list, and nothing around it', async () => {
  const { getByText } = await render(
    <>
      <p role="tree">Chats</p>
      <div data-select-all>
        <p>A question</p>
        <p>An answer</p>
      </div>
    </>,
  )
  for (const clicked of ['An answer', 'Chats']) {
    await getByText(clicked).click()
    await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}')
    expect(getSelection()!.toString().trim().split(/\n+/)).toEqual(['A question', 'An answer'])
  }
})

describe('a double click', () => {
  function Steps({ names, isOnce }: { names: string[]; isOnce?: boolean }) {
    const [step, setStep] = useState(0)
    return (
      <button key={step} type="button" data-once={isOnce} onClick={() => setStep(step + 1)}>
        {names[step] ?? 'End'}
      </button>
    )
  }

  it.each([
    { what: 'does not press what its first click has brought', names: ['OpenAI', 'Connect'], end: 'Connect' },
    { what: 'makes one thing', names: ['New note', 'New note'], end: 'New note', isOnce: true },
    { what: 'goes on twice', names: ['Next', 'Next', 'Done'], end: 'Done' },
  ])('$what', async ({ names, end, isOnce }) => {
    const { getByRole } = await render(<Steps names={names} isOnce={isOnce} />)
    await getByRole('button').dblClick()
    await expect.element(getByRole('button')).toHaveTextContent(end)
    // Neither the next click nor the keyboard misses anything.
    await getByRole('button').click()
    await expect.element(getByRole('button')).toHaveTextContent('End')
  })

  it('turns on what stays on, such as a panel', async () => {
    function Toggle() {
      const [isShown, setIsShown] = useState(false)
      return (
        <button type="button" aria-pressed={isShown} onClick={() => setIsShown(!isShown)}>
          Files
        </button>
      )
    }
    const { getByRole } = await render(<Toggle />)
    await getByRole('button').dblClick()
    await expect.element(getByRole('button')).toHaveAttribute('aria-pressed', 'true')
    await getByRole('button').click()
    await expect.element(getByRole('button')).toHaveAttribute('aria-pressed', 'false')
  })

  it('ticks a box, by its name too, and one of several in a list', async () => {
    function Boxes() {
      const [isChosen, setIsChosen] = useState(false)
      return (
        <>
          <label>
            <Checkbox />
            Files
          </label>
          <div role="listbox" aria-multiselectable>
            <div role="option" tabIndex={-1} aria-selected={isChosen} onClick={() => setIsChosen(!isChosen)}>
              Model
            </div>
          </div>
        </>
      )
    }
    const { getByRole, getByText } = await render(<Boxes />)
    await getByText('Files').dblClick()
    await expect.element(getByRole('checkbox')).toBeChecked()
    await getByRole('checkbox').dblClick()
    await expect.element(getByRole('checkbox')).not.toBeChecked()
    await getByRole('option').dblClick()
    await expect.element(getByRole('option')).toHaveAttribute('aria-selected', 'true')
  })

  it('chooses an item of a menu once, also while the menu closes', async () => {
    const onChoose = vi.fn()
    const { getByRole } = await render(
      <div role="menu">
        <div role="menuitem" tabIndex={-1} onClick={onChoose}>
          Open
        </div>
      </div>,
    )
    await getByRole('menuitem').dblClick()
    expect(onChoose).toHaveBeenCalledOnce()
  })

  it('opens a text that is a button, and selects its word', async () => {
    function Passage() {
      const [isOpen, setIsOpen] = useState(false)
      return (
        <button
          type="button"
          aria-expanded={isOpen}
          style={{ userSelect: 'text' }}
          onClick={() => setIsOpen(!isOpen)}
        >
          Word
        </button>
      )
    }
    const { getByRole } = await render(<Passage />)
    await getByRole('button').dblClick()
    await expect.element(getByRole('button')).toHaveAttribute('aria-expanded', 'true')
    expect(String(getSelection())).toBe('Word')
  })

  it('leaves the keyboard where its first click has led it', async () => {
    const { getByRole } = await render(
      <>
        <button type="button" onClick={() => document.querySelector<HTMLElement>('#text')?.focus()}>
          Write
        </button>
        <input id="text" />
      </>,
    )
    await getByRole('button').dblClick()
    await userEvent.keyboard('Dear')
    await expect.element(getByRole('textbox')).toHaveValue('Dear')
  })

  it('selects a word of what is being written, also within a row or a link', async () => {
    const { getByRole, getByText } = await render(
      <>
        <div role="treeitem" tabIndex={0}>
          <input aria-label="Name" defaultValue="Holiday" />
        </div>
        <p contentEditable suppressContentEditableWarning>
          A <a href="#rome">journey</a>
        </p>
      </>,
    )
    for (const [text, word] of [
      [getByRole('textbox', { name: 'Name' }), 'Holiday'],
      [getByText('journey'), 'journey'],
    ] as const) {
      await text.click()
      await text.dblClick()
      expect(String(getSelection())).toBe(word)
    }
  })

  it('opens a menu, a dialog or a folder and leaves it open, and still is one for a row', async () => {
    const onDoubleClick = vi.fn()
    const { getByRole, getByText } = await render(
      <>
        <Popover>
          <PopoverTrigger>Search</PopoverTrigger>
          <PopoverContent>Found</PopoverContent>
        </Popover>
        <div role="treeitem" tabIndex={0} onDoubleClick={onDoubleClick}>
          Chat
        </div>
        <details>
          <summary>More</summary>
          The solution
        </details>
      </>,
    )
    await getByText('More').dblClick()
    expect(document.querySelector('details')).toHaveProperty('open', true)
    await getByRole('treeitem').dblClick()
    expect(onDoubleClick).toHaveBeenCalledOnce()
    const trigger = getByRole('button', { name: 'Search' })
    await trigger.dblClick()
    await expect.element(trigger).toHaveAttribute('aria-expanded', 'true')
    await userEvent.keyboard('{Escape}')
    await expect.element(trigger).toHaveAttribute('aria-expanded', 'false')
    await userEvent.keyboard('{Enter}')
    await expect.element(trigger).toHaveAttribute('aria-expanded', 'true')
  })
})

it('leaves the keys of a word that is being composed to the input method', async () => {
  const onKeyDown = vi.fn()
  const { getByRole } = await render(<input onKeyDown={onKeyDown} />)
  const press = (isComposing: boolean) =>
    getByRole('textbox')
      .element()
      .dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing, bubbles: true }))
  press(true)
  expect(onKeyDown).not.toHaveBeenCalled()
  press(false)
  expect(onKeyDown).toHaveBeenCalledOnce()
})

it("dresses the page in the user's fonts and style sheet", async () => {
  await renderHook(useCustomCss, { wrapper: ThemeProvider })
  const font = () => root.style.getPropertyValue('--app-user-font-family')
  expect(font()).toBe('')
  mainProcess.setPreference('ui.theme_user.font_family', "Pirate's Hand")
  await vi.waitFor(() => expect(font()).toBe(String.raw`'Pirate\'s Hand'`))
  mainProcess.setPreference('ui.theme_user.font_family', ' ')
  await vi.waitFor(() => expect(font()).toBe(''))

  const padding = () => getComputedStyle(document.body).paddingLeft
  mainProcess.setPreference('ui.custom_css', 'body { padding-left: 7px }')
  await vi.waitFor(() => expect(padding()).toBe('7px'))
  mainProcess.setPreference('ui.custom_css', `${LEGACY_CUSTOM_CSS_MARKER} body { padding-left: 9px }`)
  await vi.waitFor(() => expect(padding()).not.toBe('7px'))
  expect(padding()).not.toBe('9px')
})

it('speaks the language that is chosen', async () => {
  await renderHook(useLanguageSync)
  mainProcess.setPreference('app.language', 'ja-JP')
  await vi.waitFor(() => expect(i18n.language).toBe('ja-JP'))
  mainProcess.setPreference('app.language', null)
  await vi.waitFor(() => expect(i18n.language).toBe('en-US'))
})

it('replaces the sign of life when nothing else can be shown', async () => {
  document.body.insertAdjacentHTML('beforeend', '<div id="spinner"></div>')
  const screen = await render(<WindowFatalFallback error={new Error('no way')} />)
  await expect.element(screen.getByText('no way')).toBeVisible()
  expect(document.getElementById('spinner')).toBeNull()
})

it('covers no failure of the first drawing with the sign of life', async () => {
  document.body.insertAdjacentHTML('beforeend', '<div id="spinner"></div>')
  const Page = () => {
    throw new Error('no page')
  }
  const screen = await render(
    <WindowShell>
      <Page />
    </WindowShell>,
  )
  await expect.element(screen.getByText('no page')).toBeVisible()
  expect(document.getElementById('spinner')).toBeNull()
})

it('opens nothing that is dropped beside the places for it', () => {
  const field = document.body.appendChild(document.createElement('textarea'))
  const file = new DataTransfer()
  file.items.add(new File(['<h1>Foreign</h1>'], 'foreign.html'))
  const text = new DataTransfer()
  text.setData('text/plain', 'words')
  const isRefused = (target: Element, dataTransfer: DataTransfer) =>
    !target.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  expect([isRefused(document.body, file), isRefused(field, file), isRefused(field, text)]).toEqual([
    true,
    true,
    false,
  ])
  field.remove()
})

it('has its own menu for texts, but where spelling is checked', async () => {
  const left = vi.fn()
  const screen = await render(
    <div onContextMenu={(event) => event.currentTarget.dataset.ownMenu && event.preventDefault()}>
      <p>Words</p>
      <textarea defaultValue="One" autoFocus onBlur={left} />
      <EditMenu />
    </div>,
  )
  const text = screen.getByText('Words').element()
  const field = screen.getByRole('textbox').element() as HTMLElement
  const click = (target: Element) =>
    target.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  const item = (name: string) => screen.getByRole('menuitem', { name })

  expect(click(text)).toBe(false)
  text.parentElement!.dataset.ownMenu = 'yes'
  getSelection()!.selectAllChildren(text)
  click(text)
  await expect.element(item('Copy')).not.toBeInTheDocument()
  delete text.parentElement!.dataset.ownMenu
  click(text)
  await expect.element(item('Copy')).toBeVisible()
  await userEvent.keyboard('{Escape}')

  field.focus()
  left.mockClear()
  expect(click(field)).toBe(false)
  await item('Select all').click()
  await expect.poll(() => getSelection()!.toString()).toBe('One')
  click(field)
  await item('Cut').click()
  await expect.element(field).toHaveValue('')
  // A name that is being changed would be done.
  expect(left).not.toHaveBeenCalled()

  await preferenceService.set('app.spell_check.enabled', true)
  expect(click(field)).toBe(true)
  await preferenceService.set('app.spell_check.enabled', false)
})

it('takes back styles that leave nothing to press, unless they are wanted', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const isHidden = () => getComputedStyle(document.body).display === 'none'
  const unanswered = tryStyles('body { display: none }')
  expect(isHidden()).toBe(true)
  vi.advanceTimersByTime(15_000)
  vi.useRealTimers()
  expect(await unanswered).toBe(false)
  expect(isHidden()).toBe(false)

  const kept = tryStyles('body, aside { display: none }')
  const question = document.querySelector('html > aside')!
  expect(question.checkVisibility()).toBe(true)
  question.shadowRoot!.querySelectorAll('button')[1]!.click()
  expect(await kept).toBe(true)
})
