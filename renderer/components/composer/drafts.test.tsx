import '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { keepDraft, useDraftEditor } from './drafts'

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
