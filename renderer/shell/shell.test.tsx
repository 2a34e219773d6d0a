import { mainProcess } from '@renderer/services/testing'

import { useState } from 'react'
import { beforeAll, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render, renderHook } from 'vitest-browser-react'

import i18n from '@renderer/i18n'

import { Input } from '@renderer/components/kit'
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
    // Pages of other tests share the selection of the system, so it may be another text by now.
    await expect.element(message).not.toHaveValue('')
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

it('shows no style what is typed, and else does as any input', async () => {
  const onFocus = vi.fn(({ currentTarget }: { currentTarget: HTMLInputElement }) => currentTarget.select())
  function KeyField() {
    const [key, setKey] = useState('sk-stored')
    const [type, setType] = useState('password')
    return (
      <>
        <Input
          aria-label="Key"
          autoFocus
          type={type}
          value={key}
          onFocus={onFocus}
          // Blanks are kept out.
          onChange={(event) => setKey(event.target.value.trim())}
        />
        <button onClick={() => setType('text')}>Show</button>
        <button onClick={() => setKey('')}>Clear</button>
      </>
    )
  }
  const screen = await render(<KeyField />)
  const field = screen.getByLabelText('Key')
  const typed = () => field.element() as HTMLInputElement
  const isWritten = () =>
    typed().outerHTML.includes('sk-') || document.querySelector('[value^="sk-"]') !== null
  expect(typed().selectionEnd).toBe('sk-stored'.length)
  await userEvent.keyboard('sk-new ')
  await expect.element(field).toHaveValue('sk-new')
  expect(isWritten()).toBe(false)
  await screen.getByText('Show').click()
  await expect.element(field).toHaveAttribute('type', 'text')
  await expect.element(field).toHaveValue('sk-new')
  expect(isWritten()).toBe(false)
  await screen.getByText('Clear').click()
  await expect.element(field).toHaveValue('')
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
