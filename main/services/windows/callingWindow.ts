import type { HandlerContext } from '@shared/ipc/define'

import { application } from '../../core/application'
import type { ManagedWindow } from './WindowManager'

/** The window whose page sent a request, for routes that act on it. */
export function callingWindow({ senderId }: HandlerContext): ManagedWindow {
  const managed = senderId && application.get('WindowManager').getManagedWindow(senderId)
  if (!managed) throw new Error('Only a window of the application can ask for this')
  return managed
}
