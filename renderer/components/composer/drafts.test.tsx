import '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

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
