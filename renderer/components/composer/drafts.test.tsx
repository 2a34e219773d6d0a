import '@renderer/services/testing'

import { Activity } from 'react'
import { expect, it, vi } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'

import type { ComposerEditor } from './editor/ComposerEditor'
import { keepDraft, keepUntilSent, useDraftEditor } from './drafts'

it('follows what is written and sent in another window, but not over what the person writes here', async () => {
  using hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  const { result } = await renderHook(() => useDraftEditor('session'))
  const editor = result.current
  const key = 'zentri.draft.session'
  const writeElsewhere = (text: string, oldValue = localStorage.getItem(key)) => {
    keepDraft('session', { text, tokens: [] })
    window.dispatchEvent(new StorageEvent('storage', { key, oldValue }))
    return editor.getText()
  }
  expect(writeElsewhere('Half a thought')).toBe('Half a thought')
  // Who has come over from there at once has written nothing here yet.
  hasFocus.mockReturnValue(true)
  expect(writeElsewhere('')).toBe('')
  const before = localStorage.getItem(key)
  editor.insertText('Mine')
  expect(writeElsewhere('Theirs', before)).toBe('Mine')

  // What waits behind an earlier message that is edited here may be sent there.
  editor.insertText(', too')
  editor.lend('a message', { text: 'Earlier', tokens: [] })
  expect(writeElsewhere('')).toBe('Earlier')
  editor.takeBack()
  expect(editor.getText()).toBe('')
})

it('has one draft of a conversation that is open in two tabs', async () => {
  const Tabs = ({ shown }: { shown: number }) =>
    [0, 1].map((tab) => (
      <Activity key={tab} mode={tab === shown ? 'visible' : 'hidden'}>
        <Tab tab={tab} />
      </Activity>
    ))
  const editors: ComposerEditor[] = []
  const Tab = ({ tab }: { tab: number }) => {
    editors[tab] = useDraftEditor('two tabs')
    return null
  }
  const texts = () => editors.map((editor) => editor.getText())
  const { rerender } = await render(<Tabs shown={0} />)
  editors[0]!.insertText('First half')
  await rerender(<Tabs shown={1} />)
  expect(texts()).toEqual(['First half', 'First half'])
  editors[1]!.insertText(', second half')
  await rerender(<Tabs shown={0} />)
  expect(texts()[0]).toBe('First half, second half')
  editors[0]!.clear()
  await rerender(<Tabs shown={1} />)
  expect(texts()).toEqual(['', ''])
})

it('gives back what was being sent when the program ended, and leaves alone what is on its way', async () => {
  const arrived = Promise.withResolvers<void>()
  keepUntilSent('alive', { text: 'On its way', tokens: [] }, arrived.promise)
  localStorage.setItem('zentri.draft.sending.killed', JSON.stringify({ text: 'Never arrived', tokens: [] }))
  keepDraft('killed', { text: 'and more', tokens: [] })
  const alive = await renderHook(() => useDraftEditor('alive'))
  const killed = await renderHook(() => useDraftEditor('killed'))
  await vi.waitFor(() => expect(killed.result.current.getText()).toBe('Never arrived\nand more'))
  expect(alive.result.current.getText()).toBe('')
  arrived.resolve()
  await vi.waitFor(() =>
    expect(Object.keys(localStorage).filter((key) => key.includes('sending'))).toEqual([]),
  )
})
