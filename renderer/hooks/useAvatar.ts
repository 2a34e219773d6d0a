import { avatarStoredId } from '@shared/data/file'

import { usePreference } from './usePreference'
import { useStoredFileUrls } from './useStoredFileUrls'

/** Default avatar: an outline of head and shoulders. */
export const DEFAULT_AVATAR = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1158 1158"><path fill="#dcefe3" d="M0 0h1158v1158H0z"/>' +
    '<g fill="#7fb295"><circle cx="579" cy="452" r="196"/><path d="M203 1158a376 376 0 0 1 752 0z"/></g></svg>',
)}`

/** The user's avatar: the URL of an image, or an emoji. */
export function useAvatar(): string {
  const [avatar] = usePreference('app.user.avatar')
  const storedId = avatarStoredId(avatar)
  const {
    urls: [stored],
  } = useStoredFileUrls(storedId ? [storedId] : NO_FILES)
  return (storedId ? stored : avatar) || DEFAULT_AVATAR
}

const NO_FILES: readonly string[] = []
