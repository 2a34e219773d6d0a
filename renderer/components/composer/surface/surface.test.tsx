import '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import { cacheService } from '@renderer/services/cache/CacheService'
import { receiveQuotes } from '@renderer/services/quotes'

import { createPastedContent } from '../clipboard/paste'
import type { ComposerToken } from '../document/composerToken'
import type { ComposerDraft } from '../document/draft'
import { ComposerEditor } from '../editor/ComposerEditor'
import { COMPOSER_INPUT_MAX_LENGTH } from '../tokenPolicy'
import { ComposerSurface } from './ComposerSurface'

const field = () => page.getByRole('textbox', { name: 'Write' })
const bob: ComposerToken = { id: 'bob', kind: 'reference', label: 'Bob', promptText: '<bob>' }

async function open(draft?: ComposerDraft) {
  const editor = new ComposerEditor(draft)
  const onSendDraft = vi.fn()
  const exts = ['.png']
  await renderUi(
    <ComposerSurface editor={editor} placeholder="Write" supportedExts={exts} onSendDraft={onSendDraft} />,
  )
  editor.focusEnd()
  return { editor, onSendDraft }
}

it('sends the text with its tokens, and what is undone is undone in steps', async () => {
  const { editor, onSendDraft } = await open()
  await userEvent.keyboard('Ask ')
  editor.insertToken(bob)
  await userEvent.keyboard('why{Shift>}{Enter}{/Shift}{Shift>}{Enter}{/Shift}now')
  await expect.element(field().getByText('Bob')).toBeVisible()
  expect(editor.getText()).toBe('Ask <bob> why\n\nnow')
  expect(editor.getCursorOffset()).toBe(editor.getText().length)

  await userEvent.keyboard('{Enter}')
  expect(onSendDraft).toHaveBeenCalledExactlyOnceWith({
    text: 'Ask <bob> why\n\nnow',
    tokens: [{ ...bob, index: 0, textOffset: 4 }],
  })

  for (let step = 0; editor.tokens.length > 0 && step < 9; step++)
    await userEvent.keyboard('{Control>}z{/Control}')
  expect(editor.getText()).toBe('Ask ')
})

it('keeps what is selected when something is added, and replaces it by what is pasted', async () => {
  const { editor } = await open({ text: 'Keep me', tokens: [] })
  await userEvent.keyboard('{Control>}a{/Control}')
  editor.insertToken(bob)
  expect(editor.getText()).toBe('Keep me<bob> ')

  await userEvent.keyboard('{Control>}a{/Control}')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'Instead')
  field()
    .element()
    .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  expect(editor.getText()).toBe('Instead')
  // Ctrl+C asks for it also when nothing is selected.
  expect(editor.getSelectedDraft()).toEqual({ text: '', tokens: [] })
})

it('takes the picture that is dragged out of an answer, and not its address', async () => {
  window.api.file = { getPathForFile: () => new Promise(() => {}) } as unknown as typeof window.api.file
  const { editor } = await open()
  const dataTransfer = new DataTransfer()
  dataTransfer.setData('text/plain', 'http://vorelith.localhost/-/secret/file/cat.png')
  dataTransfer.items.add(new File(['cat'], 'cat.png', { type: 'image/png' }))
  const { x, y } = field().element().getBoundingClientRect()
  const drop = { dataTransfer, clientX: x + 9, clientY: y + 9, bubbles: true, cancelable: true }
  field().element().dispatchEvent(new DragEvent('drop', drop))
  await expect.poll(() => editor.tokens.map(({ label }) => label)).toEqual(['cat.png'])
  expect(editor.getText()).not.toContain('secret')
})

it('takes a token out of the text by the keyboard and by its button', async () => {
  const two = [0, 6].map((textOffset, index) => ({
    ...bob,
    id: `${index}`,
    label: `B${index}`,
    index,
    textOffset,
  }))
  const { editor } = await open({ text: '<bob> <bob>', tokens: two })
  await userEvent.keyboard('{Backspace}')
  expect(editor.draft).toMatchObject({ text: '<bob> ', tokens: [{ id: '0' }] })
  await field().getByText('B0').hover()
  await field().getByRole('button', { name: 'Remove B0' }).click()
  expect(editor.draft).toEqual({ text: ' ', tokens: [] })
})

it('begins a quotation on a line of its own, without the blank ones around it', async () => {
  const on = vi.spyOn(window.runtime.ipc, 'on')
  const stop = receiveQuotes(() => {})
  const quote = on.mock.calls[0]![1] as (event: object, text: string) => void
  const { editor } = await open()
  quote({}, '\n  one\ntwo\n\n')
  await userEvent.keyboard('Who?')
  quote({}, 'three')
  expect(editor.getText()).toBe('>   one\n> two\n\nWho?\n> three\n\n')
  stop()
})

it('goes on to the next blank of a text before it sends it', async () => {
  const { editor, onSendDraft } = await open()
  await userEvent.keyboard('Write:')
  editor.insertTemplate(createPastedContent('To ${who} in ￥『language』, ${tone}'))
  await expect.element(field().getByRole('textbox', { name: 'who' })).toHaveFocus()
  await userEvent.keyboard('Ann{Enter}French{Enter}')
  expect(onSendDraft).not.toHaveBeenCalled()
  await expect.element(field().getByRole('textbox', { name: 'tone' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(onSendDraft.mock.lastCall![0].text).toBe('Write: To Ann in French, ${tone}')
  await expect.element(field()).toHaveFocus()
})

it('walks through what was sent, and comes back to the draft', async () => {
  const { editor } = await open()
  cacheService.setPersist('ui.composer.input_history', [])
  for (const text of ['one', 'two', 'two']) {
    await userEvent.keyboard(`${text}{Enter}`)
    editor.clear()
  }
  await userEvent.keyboard('draft')
  const seen: string[] = []
  for (const key of ['Up', 'Up', 'Up', 'Down', 'Down', 'Down']) {
    await userEvent.keyboard(`{Arrow${key}}`)
    seen.push(editor.getText())
    expect(editor.keptDraft.text).toBe('draft')
  }
  expect(seen).toEqual(['two', 'one', 'one', 'two', 'draft', 'draft'])

  // What was recalled and rewritten is a draft like any other.
  await userEvent.keyboard('{ArrowUp}!{Shift>}{Enter}{/Shift}more{ArrowUp}')
  expect(editor.getText()).toBe('two!\nmore')
  await userEvent.keyboard('{ArrowDown}{Control>}{End}{/Control}{ArrowDown}')
  expect(editor.getText()).toBe('two!\nmore')
  expect(editor.keptDraft.text).toBe('draft\ntwo!\nmore')
})

it('waits with the message until its files are ready, and keeps it when one is not to be had', async () => {
  const { editor, onSendDraft } = await open()
  const ready = Promise.withResolvers<Partial<ComposerToken>>()
  editor.insertToken({ ...bob, promptText: undefined })
  editor.settleToken(bob.id, ready.promise)
  // Undo may bring it back before it is ready.
  editor.removeTokens(() => true)
  await userEvent.keyboard('{Control>}z{/Control}!{Enter}')
  await expect.element(page.getByText('Sent as soon as everything is attached')).toBeVisible()
  ready.resolve({ promptText: '<bob>' })
  await vi.waitFor(() => expect(onSendDraft).toHaveBeenCalledOnce())
  expect(onSendDraft.mock.calls[0]![0].text).toBe('<bob> !')

  editor.clear()
  editor.insertToken({ ...bob, id: 'lost' })
  editor.settleToken('lost', Promise.resolve(undefined))
  await userEvent.keyboard('still here{Enter}')
  await vi.waitFor(() => expect(editor.draft).toEqual({ text: 'still here', tokens: [] }))
})

it('leaves a file alone that comes back from its message, and tries again what was not to be had', async () => {
  const { editor } = await open()
  const file = (path?: string): ComposerToken => ({
    id: 'file:a',
    kind: 'file',
    label: 'a',
    payload: { path },
  })
  editor.insertToken(file())
  editor.settleToken('file:a', Promise.resolve(file('/draft/a')))
  await vi.waitFor(() => expect(editor.tokens).toEqual([file('/draft/a')]))
  editor.clear()
  editor.insertToken(file('/message/a'))
  expect(editor.tokens).toEqual([file('/message/a')])

  editor.clear()
  editor.settleToken(bob.id, Promise.resolve(undefined))
  await vi.waitFor(() => expect(editor.isAwaited(bob)).toBe(false))
  editor.settleToken(bob.id, Promise.resolve({ promptText: '<bob>' }))
  editor.insertToken({ ...bob, promptText: undefined })
  await vi.waitFor(() => expect(editor.getText()).toBe('<bob> '))
})

it('translates between places in the text and in the field, and keeps within its limit', async () => {
  const { editor } = await open({ text: 'a<bob>b\n\ncd', tokens: [{ ...bob, index: 0, textOffset: 1 }] })
  editor.deleteTriggerRange({ from: 6, to: 10 })
  expect(editor.getText()).toBe('a<bob>d')
  expect(editor.getCursorOffset()).toBe(7)

  editor.setDraft({ text: 'x'.repeat(COMPOSER_INPUT_MAX_LENGTH - 1), tokens: [] })
  editor.focusEnd()
  await userEvent.keyboard('yz{Shift>}{Enter}{/Shift}')
  expect(editor.getText()).toHaveLength(COMPOSER_INPUT_MAX_LENGTH)
  expect(editor.getText().at(-1)).toBe('y')
})

it('stops the answer also while the next message stands there, and sends that beside it', async () => {
  const editor = new ComposerEditor()
  const [onPause, onSendDraft] = [vi.fn(), vi.fn()]
  const surface = <ComposerSurface {...{ editor, onPause, onSendDraft }} placeholder="Write" isLoading />
  await renderUi(surface)
  const send = page.getByRole('button', { name: 'Send' })
  expect(send.query()).toBeNull()
  editor.insertText('Next')
  await send.click()
  await page.getByRole('button', { name: 'Stop' }).click()
  expect(onSendDraft).toHaveBeenCalledOnce()
  expect(onPause).toHaveBeenCalledOnce()
})
