import type { HandlerContext, HandlersOf } from '@shared/ipc/define'
import type { notesRoutes } from '@shared/ipc/notes'

import { application } from '../core/application'
import { refusePrivateFiles } from '../files/pageAccess'

const service = () => application.get('NotesService')

function callerOf({ senderId }: HandlerContext): string {
  if (senderId === null) throw new Error('Notes belong to windows of the application')
  return senderId
}

export const notesHandlers: HandlersOf<typeof notesRoutes> = {
  'notes.search': async ({ folder, keyword, options }, context) => {
    await refusePrivateFiles(folder)
    return service().search(callerOf(context), folder, keyword, options)
  },
  'notes.create': ({ folder, name, text }) => service().create(folder, name, text),
  'notes.import': ({ folder, files }) => service().import(folder, files),
  'notes.store_last': (draft) => service().storeLast(draft),
  'notes.keep_unsaved': ({ id, text }, context) => service().keepUnsaved(callerOf(context), id, text),
  'notes.recover_unsaved': (_, context) => service().recoverUnsaved(callerOf(context)),
}
