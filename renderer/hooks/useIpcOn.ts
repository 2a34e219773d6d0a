import type { IpcEvent, IpcEvents } from '@shared/ipc'
import { useEffect, useEffectEvent } from 'react'

import { ipcApi } from '../services/ipcApi'

/** Listens to an event of the main process while the component is shown. */
export function useIpcOn<Event extends IpcEvent>(
  event: Event,
  handler: (payload: IpcEvents[Event]) => void,
): void {
  const onEvent = useEffectEvent(handler)
  useEffect(() => ipcApi.on(event, (payload) => onEvent(payload)), [event])
}
