import { avatarStoredId, toFileUrl } from '@shared/data/file'
import { useEffect, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'

import { usePreference } from './usePreference'

/** A head above its shoulders. */
export const DEFAULT_AVATAR = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1158 1158"><path fill="#dcefe3" d="M0 0h1158v1158H0z"/>' +
    '<g fill="#7fb295"><circle cx="579" cy="452" r="196"/><path d="M203 1158a376 376 0 0 1 752 0z"/></g></svg>',
)}`

/** The person's picture: an address to show it from, or an emoji. */
export function useAvatar(): string {
  const [avatar] = usePreference('app.user.avatar')
  const storedId = avatarStoredId(avatar)
  const [resolved, setResolved] = useState<{ id: string; address: string }>()
  useEffect(() => {
    if (!storedId) return
    let isWanted = true
    ipcApi.request('file.batch_get_physical_paths', { ids: [storedId] }).then(
      ({ [storedId]: path }) => {
        if (isWanted && path)
          setResolved({ id: storedId, address: window.api.file.addressOf(toFileUrl(path)) })
      },
      () => {}, // The picture is gone: the standing one takes its place.
    )
    return () => {
      isWanted = false
    }
  }, [storedId])
  if (storedId) return resolved?.id === storedId ? resolved.address : DEFAULT_AVATAR
  return avatar || DEFAULT_AVATAR
}
