import type { CDPSession } from 'playwright-core'
import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'

import { SearchInput, TextareaInput } from '..'
import { renderUi } from '../testing'

const area = page.getByRole('textbox')

/** Changes the text in one go, past the native limit, as a paste by script does. */
function replaceText(text: string) {
  const element = area.element() as HTMLTextAreaElement
  const { set } = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!
  set!.call(element, text)
  element.dispatchEvent(new InputEvent('input', { bubbles: true }))
}

it('refuses a text that grows beyond the limit, but lets a stored one be shortened', async () => {
  const onValueChange = vi.fn()
  await renderUi(
    <TextareaInput
      aria-label="Prompt"
      maxLength={10}
      defaultValue="0123456789"
      onValueChange={onValueChange}
    />,
  )
  replaceText('0123456789A')
  expect(onValueChange).not.toHaveBeenCalled()
  await expect.element(area).toHaveValue('0123456789')
  await expect.element(area).toHaveAttribute('aria-invalid', 'false')
})

it('lets a stored text that is too long be shortened step by step', async () => {
  await renderUi(<TextareaInput aria-label="Prompt" maxLength={3} defaultValue="too long" />)
  await area.click()
  await userEvent.keyboard('{End}{Backspace}{Backspace}')
  await expect.element(area).toHaveValue('too lo')
})

it('lets an input method write its letters near the limit', async () => {
  await renderUi(<TextareaInput aria-label="Prompt" maxLength={6} defaultValue="1234" />)
  await area.click()
  await userEvent.keyboard('{End}')
  const browser = cdp() as unknown as CDPSession
  for (const text of ['n', 'ni', 'nih', 'nihao']) {
    const end = text.length
    await browser.send('Input.imeSetComposition', { text, selectionStart: end, selectionEnd: end })
  }
  await browser.send('Input.insertText', { text: '你好' })
  await expect.element(area).toHaveValue('1234你好')
})

it('lets the caller keep a change out', async () => {
  const onValueChange = vi.fn()
  await renderUi(
    <TextareaInput
      aria-label="Prompt"
      value="kept"
      onChange={(event) => event.preventDefault()}
      onValueChange={onValueChange}
    />,
  )
  await area.fill('other')
  expect(onValueChange).not.toHaveBeenCalled()
  await expect.element(area).toHaveValue('kept')
})

it('clears a search only where there is something to clear and a name for it', async () => {
  function Search(props: { clearLabel?: string; disabled?: boolean }) {
    const [text, setText] = useState('notes')
    return (
      <SearchInput
        {...props}
        aria-label="Search"
        value={text}
        onChange={(event) => setText(event.target.value)}
        onClear={() => setText('')}
      />
    )
  }
  const clear = page.getByRole('button')
  const screen = await renderUi(<Search />)
  await expect.element(clear).not.toBeInTheDocument()
  await screen.rerender(<Search clearLabel="Clear" disabled />)
  await expect.element(clear).toBeDisabled()
  await screen.rerender(<Search clearLabel="Clear" />)
  await clear.click()
  await expect.element(page.getByRole('searchbox')).toHaveValue('')
  await expect.element(page.getByRole('searchbox')).toHaveFocus()
  await expect.element(clear).not.toBeInTheDocument()
})

it('ends a search by Escape, and only then lets the page go back', async () => {
  const goBack = vi.fn()
  function Search() {
    const [text, setText] = useState('notes')
    return (
      <div onKeyDown={(event) => !event.defaultPrevented && goBack()}>
        <SearchInput aria-label="Search" value={text} onValueChange={setText} />
      </div>
    )
  }
  await renderUi(<Search />)
  const field = page.getByRole('searchbox')
  await field.click()
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveValue('')
  expect(goBack).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  expect(goBack).toHaveBeenCalledOnce()
})
