import { mainProcess } from '@renderer/services/testing'

import { tagStoredFileRef } from '@shared/data/file'
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { DEFAULT_AVATAR, useAvatar } from './useAvatar'

it('shows a stored picture once its place is known, and never one that was replaced meanwhile', async () => {
  window.api.file = { addressOf: (url: string) => `shown:${url}` } as typeof window.api.file
  const paths: Record<string, PromiseWithResolvers<string | null>> = {}
  const asked = vi.fn(async ({ ids: [id] }: { ids: string[] }) => {
    paths[id!] = Promise.withResolvers()
    return { [id!]: await paths[id!]!.promise }
  })
  mainProcess.answer('file.batch_get_physical_paths', asked)
  const { result } = await renderHook(useAvatar)
  const show = (avatar: string) => mainProcess.setPreference('app.user.avatar', avatar)
  expect(result.current).toBe(DEFAULT_AVATAR)

  show(tagStoredFileRef('a'))
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(1))
  expect(result.current).toBe(DEFAULT_AVATAR)
  show('🦊')
  await vi.waitFor(() => expect(result.current).toBe('🦊'))
  paths.a!.resolve('/late')

  show(tagStoredFileRef('b'))
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(2))
  paths.b!.resolve('/my pictures/b')
  await vi.waitFor(() => expect(result.current).toBe('shown:file:///my%20pictures/b'))

  show(tagStoredFileRef('gone'))
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(3))
  paths.gone!.resolve(null)
  await vi.waitFor(() => expect(result.current).toBe(DEFAULT_AVATAR))
})
