import '@renderer/services/testing'

import { Activity } from 'react'
import { expect, it, vi } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'

import type { ComposerEditor } from './editor/ComposerEditor'
import { keepDraft, keepUntilSent, useDraftEditor } from './drafts'

it('follows what is written and sent in another window, but not while the person writes here', async () => {
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  const { result } = await renderHook(() => useDraftEditor('session'))
  const writeElsewhere = (text: string) => {
    keepDraft('session', { text, tokens: [] })
    window.dispatchEvent(new StorageEvent('storage', { key: 'zentri.draft.session' }))
    return result.current.getText()
  }
  expect(writeElsewhere('Half a thought')).toBe('Half a thought')
  hasFocus.mockReturnValue(true)
  expect(writeElsewhere('')).toBe('Half a thought')
  hasFocus.mockReturnValue(false)
  expect(writeElsewhere('')).toBe('')
  hasFocus.mockRestore()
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
