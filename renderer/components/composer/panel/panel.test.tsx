import '@renderer/services/testing'

import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'

import { ComposerEditor } from '../editor/ComposerEditor'
import { ComposerSurface } from '../surface/ComposerSurface'
import type { ComposerMenu, ComposerTool } from './items'

const NO_MENUS: ComposerMenu[] = []
const run = vi.fn()
const send = vi.fn()

function Scene({ editor, menus }: { editor: ComposerEditor; menus: ComposerMenu[] }) {
  const [chosen, setChosen] = useState<string[]>([])
  const tool = (id: string, more: Partial<ComposerTool> = {}): ComposerTool => ({
    id,
    label: id,
    run,
    ...more,
  })
  const choice = (id: string) =>
    tool(id, { isActive: chosen.includes(id), keepsPanelOpen: true, run: () => setChosen([...chosen, id]) })
  const tools = [
    tool('Attach', { searchAliases: ['upload'] }),
    tool('Off', { isDisabled: true }),
    { id: 'Bases', label: 'Bases', items: [choice('Law'), choice('历史')] },
    tool('Customize', { isFixedToBottom: true }),
  ]
  return (
    <div style={{ paddingTop: 300 }}>
      <ComposerSurface
        editor={editor}
        placeholder="Write"
        supportedExts={[]}
        tools={tools}
        menus={menus}
        onSendDraft={({ text }) => send(text)}
      />
    </div>
  )
}

const field = page.getByRole('textbox', { name: 'Write' })
const list = page.getByRole('listbox')
const rows = () =>
  list
    .getByRole('option')
    .elements()
    .map((row) => row.textContent)

it('opens at the beginning of a word, finds what lies within, and takes its search out of the text', async () => {
  const editor = new ComposerEditor()
  await renderUi(<Scene editor={editor} menus={NO_MENUS} />)
  await field.click()
  await userEvent.keyboard('and/or /')
  await expect.element(list).toBeVisible()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  await expect
    .element(list.getByRole('option', { name: 'Customize' }))
    .toHaveAttribute('aria-selected', 'true')
  await userEvent.keyboard('upl')
  await vi.waitFor(() => expect(rows()).toEqual(['Attach', 'Customize']))
  await userEvent.keyboard('{Enter}')
  expect(run).toHaveBeenCalledOnce()
  expect(editor.getText()).toBe('and/or ')
  await expect.element(list).not.toBeInTheDocument()

  await userEvent.keyboard('/lishi')
  await vi.waitFor(() => expect(rows()).toEqual(['历史', 'Customize']))
  // A path is no search, and Enter sends it.
  await userEvent.keyboard('/x')
  await expect.element(list).not.toBeInTheDocument()
  await userEvent.keyboard('{Enter}')
  expect(send).toHaveBeenCalledExactlyOnceWith('and/or /lishi/x')
})

it('lets several things be chosen in a list of its own, and stays closed after Escape', async () => {
  const editor = new ComposerEditor()
  await renderUi(<Scene editor={editor} menus={NO_MENUS} />)
  await field.click()
  await userEvent.keyboard('/bases{Enter}')
  await vi.waitFor(() => expect(rows()).toEqual(['Law', '历史']))
  await userEvent.keyboard('{Enter}')
  await expect.element(list.getByRole('option', { name: 'Law' })).toHaveAttribute('aria-checked', 'true')
  await userEvent.keyboard('{Escape}a/b')
  await expect.element(list).not.toBeInTheDocument()
  expect(editor.getText()).toBe('a/b')
})

it('keeps what was chosen before, and takes what is written afterwards for the message', async () => {
  const editor = new ComposerEditor()
  const tokens: ComposerTool[] = ['Law', 'Recipes'].map((label) => ({
    id: label,
    label,
    keepsPanelOpen: true,
    run: () => editor.insertToken({ id: label, kind: 'knowledge', label }),
  }))
  const bases = [{ id: 'Bases', label: 'Bases', items: tokens }]
  await renderUi(<Scene editor={editor} menus={[{ trigger: '#', label: 'More', items: bases }]} />)
  await field.click()
  await userEvent.keyboard('#{Enter}')
  await list.getByRole('option', { name: 'Law' }).click()
  await userEvent.keyboard('rec{Enter}')
  await expect.poll(() => editor.tokens.map(({ label }) => label)).toEqual(['Law', 'Recipes'])
  await userEvent.keyboard('Why?{Enter}')
  expect(send).toHaveBeenLastCalledWith(expect.stringContaining('Why?'))
})

it('stays away once a message is sent that was written over it', async () => {
  const editor = new ComposerEditor()
  await renderUi(<Scene editor={editor} menus={NO_MENUS} />)
  await page.getByRole('button', { name: 'Add to your message' }).click()
  await expect.element(list).toBeVisible()
  send.mockImplementationOnce(() => editor.setDraft({ text: '', tokens: [] }))
  await userEvent.keyboard('Hello{Enter}')
  await vi.waitFor(() => expect(editor.getText()).toBe(''))
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  await expect.element(list).not.toBeInTheDocument()
})

it('shows only what was found for the last search, and says when nothing could be asked', async () => {
  const answers = new Map<string, (tools: ComposerTool[]) => void>()
  const search = vi.fn((query: string) => {
    if (query === 'abc') return Promise.reject(new Error('offline'))
    return new Promise<ComposerTool[]>((resolve) => answers.set(query, resolve))
  })
  await renderUi(<Scene editor={new ComposerEditor()} menus={[{ trigger: '@', label: 'People', search }]} />)
  await field.click()
  await userEvent.keyboard('@ab')
  await vi.waitFor(() => expect(answers.size).toBe(3))
  answers.get('ab')!([{ id: 'Abe', label: 'Abe' }])
  answers.get('a')!([{ id: 'Ann', label: 'Ann' }])
  await vi.waitFor(() => expect(rows()).toEqual(['Abe']))
  await userEvent.keyboard('c')
  await expect.element(list.getByText('offline')).toBeVisible()
})

it('sends a word that begins like a search and finds nothing', async () => {
  const nothing: ComposerTool[] = [{ id: 'none', label: 'Nobody', isDisabled: true }]
  const answers: (() => void)[] = []
  const search = () => new Promise<ComposerTool[]>((resolve) => void answers.push(() => resolve(nothing)))
  await renderUi(<Scene editor={new ComposerEditor()} menus={[{ trigger: '@', label: 'People', search }]} />)
  await field.click()
  send.mockClear()
  await userEvent.keyboard('see @')
  answers.at(-1)!()
  await expect.element(list.getByText('Nobody')).toBeVisible()
  await userEvent.keyboard('home{Enter}')
  // Somebody may be found yet.
  expect(send).not.toHaveBeenCalled()
  answers.at(-1)!()
  await vi.waitFor(async () => {
    await userEvent.keyboard('{Enter}')
    expect(send).toHaveBeenCalledExactlyOnceWith('see @home')
  })
})

it('searches for a whole word of an input method', async () => {
  const search = vi.fn(() => Promise.resolve<ComposerTool[]>([{ id: '1', label: '你好' }]))
  await renderUi(<Scene editor={new ComposerEditor()} menus={[{ trigger: '@', label: 'People', search }]} />)
  await field.click()
  await userEvent.keyboard('@')
  await expect.element(list).toBeVisible()
  const compose = (text: string) =>
    cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await compose('ni')
  await compose('ni hao')
  await cdp().send('Input.insertText', { text: '你好' })
  await vi.waitFor(() => expect(search).toHaveBeenLastCalledWith('你好'))
  expect(search).not.toHaveBeenCalledWith('ni hao')
})

it('takes what a Korean syllable finds that the same key has ended', async () => {
  const run = vi.fn()
  const items = ['날씨', '회의'].map((label) => ({ id: label, label, run: () => run(label) }))
  await renderUi(<Scene editor={new ComposerEditor()} menus={[{ trigger: '@', label: 'Chats', items }]} />)
  await field.click()
  await userEvent.keyboard('@')
  await cdp().send('Input.imeSetComposition', { text: '회', selectionStart: 1, selectionEnd: 1 })
  await cdp().send('Input.insertText', { text: '회' })
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(run).toHaveBeenCalledExactlyOnceWith('회의'))
})

it('finds a Vietnamese word while it is still open', async () => {
  const items = ['Ghi chú', 'Báo giá'].map((label) => ({ id: label, label }))
  await renderUi(<Scene editor={new ComposerEditor()} menus={[{ trigger: '@', label: 'Chats', items }]} />)
  await field.click()
  await userEvent.keyboard('@')
  await expect.poll(rows).toEqual(['Ghi chú', 'Báo giá'])
  await cdp().send('Input.imeSetComposition', { text: 'báo', selectionStart: 3, selectionEnd: 3 })
  await expect.poll(rows).toEqual(['Báo giá'])
})

it('finds a sign that was composed with the word behind it', async () => {
  const search = vi.fn(() => Promise.resolve<ComposerTool[]>([{ id: '1', label: '京都' }]))
  const editor = new ComposerEditor()
  await renderUi(<Scene editor={editor} menus={[{ trigger: '@', label: 'Chats', search }]} />)
  await field.click()
  for (const [before, word] of [
    ['', '＠京都'],
    ['次は', '@京都'],
  ] as const) {
    editor.setDraft({ text: before, tokens: [] })
    await cdp().send('Input.imeSetComposition', { text: word, selectionStart: 3, selectionEnd: 3 })
    await cdp().send('Input.insertText', { text: word })
    await expect.element(list).toBeVisible()
    expect(search).toHaveBeenLastCalledWith('京都')
    await userEvent.keyboard('{Enter}')
    expect(editor.getText()).toBe(before)
  }
})
