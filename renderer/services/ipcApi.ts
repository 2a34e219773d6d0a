import type { IpcEvent, IpcEvents, IpcInput, IpcOutput, IpcRoute } from '@shared/ipc'
import type { Unsubscribe } from '@shared/ipc/bridge'
import { IpcError, IpcErrorCode, type IpcReply } from '@shared/ipc/IpcError'

type RequestArguments<Route extends IpcRoute> =
  undefined extends IpcInput<Route> ? [input?: IpcInput<Route>] : [input: IpcInput<Route>]

/**
 * The window's way to the main process. A refusal is an `IpcError`; compare its `code`.
 *
 *     const theme = await ipcApi.request('system.get_native_theme')
 */
export const ipcApi = {
  async request<Route extends IpcRoute>(
    route: Route,
    ...[input]: RequestArguments<Route>
  ): Promise<IpcOutput<Route>> {
    const reply: unknown = await window.api.ipcApi.request(route, input)
    if (!isReply(reply)) {
      throw new IpcError(IpcErrorCode.INTERNAL, 'IpcApi returned a malformed result')
    }
    if (!reply.ok) throw IpcError.fromJSON(reply.error)
    return reply.data as IpcOutput<Route>
  },

  on<Event extends IpcEvent>(event: Event, callback: (payload: IpcEvents[Event]) => void): Unsubscribe {
    return window.api.ipcApi.on(event, callback)
  },
}

const isReply = (value: unknown): value is IpcReply =>
  typeof value === 'object' && value !== null && 'ok' in value
