import type { HandlersOf } from '@shared/ipc/define'
import type { NoteServiceId, noteServiceRoutes } from '@shared/ipc/noteServices'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { hideSecrets } from '@shared/utils/hideSecrets'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { joplin } from './joplin'
import { createNotion } from './notion'
import { siyuan } from './siyuan'
import type { NoteService } from './types'
import { createYuque } from './yuque'

const logger = loggerService.withContext('NoteServices')

/** Every service that takes notes. */
const services: Record<NoteServiceId, NoteService> = {
  joplin,
  notion: createNotion(),
  siyuan,
  yuque: createYuque(),
}

export const noteServiceHandlers: HandlersOf<typeof noteServiceRoutes> = {
  'export.to_note_service': async ({ service: id, document }) => {
    const preferences = application.get('PreferenceService')
    const send = services[id]((key) => preferences.get(`data.integration.${key}`).trim())
    if (!send) return { outcome: 'unconfigured' }
    try {
      await send(document)
      return { outcome: 'done' }
    } catch (error) {
      const reason = hideSecrets(getErrorMessage(causeOf(error) ?? error))
      logger.warn(`The export to ${id} failed`, { reason })
      return { outcome: 'refused', reason }
    }
  },
}

/** "fetch failed" says nothing, and its cause that nobody answers there. A host with several addresses has one for each. */
function causeOf(error: unknown): unknown {
  const { cause } = error as Error
  return cause instanceof AggregateError ? cause.errors[0] : cause
}
