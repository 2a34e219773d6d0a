import '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { useLinkQuestion } from './useLinkQuestion'

it('goes on asking about a link when another one leads elsewhere, and asks once about each', async () => {
  const answers = new Map<string, (answer: string) => void>()
  const ask = vi.fn((id: string) => new Promise<string>((resolve) => answers.set(id, resolve)))
  const onAnswered = vi.fn()
  const { rerender } = await renderHook((id?: string) => useLinkQuestion(id, ask, onAnswered), {
    initialProps: 'servers',
  })
  await rerender('provider')
  await rerender('servers')
  await rerender('provider')
  expect(ask.mock.calls).toEqual([['servers'], ['provider']])

  // The page of the other question stays as it is.
  answers.get('servers')!('added')
  answers.get('provider')!('declined')
  await vi.waitFor(() => expect(onAnswered.mock.calls).toEqual([['declined']]))
})
