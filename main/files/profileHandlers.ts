import { avatarStoredId, tagStoredFileRef } from '@shared/data/file'
import type { HandlersOf } from '@shared/ipc/define'
import type { AvatarInput, profileRoutes } from '@shared/ipc/profile'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { withCreatedImageEntry } from './entityImage'

const logger = loggerService.withContext('Profile')

export const profileHandlers: HandlersOf<typeof profileRoutes> = { 'profile.set_avatar': setAvatar }

async function setAvatar(input: AvatarInput): Promise<void> {
  const preferences = application.get('PreferenceService')
  const store = (avatar: string) => preferences.set('app.user.avatar', avatar)
  const oldId = avatarStoredId(preferences.get('app.user.avatar'))

  if (input.kind === 'image')
    await withCreatedImageEntry(input.data, 'manual', (id) => store(tagStoredFileRef(id)))
  else await store(input.kind === 'emoji' ? input.emoji : '')

  if (!oldId) return
  await application
    .get('FileManager')
    .permanentDelete(oldId)
    .catch((error: unknown) => logger.warn('The old picture of the person stays', error))
}
