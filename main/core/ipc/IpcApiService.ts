import type { MessageEvent } from '@runtime'

import { hideSecrets } from '@shared/utils/hideSecrets'
import { ipcRequestSchemas, type IpcEvent, type IpcEvents, type IpcRoutes } from '@shared/ipc'
import type { PageLogEntry } from '@shared/ipc/bridge'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { IpcError, IpcErrorCode, type IpcReply } from '@shared/ipc/IpcError'
import type { HandlerContext, HandlersOf } from '@shared/ipc/define'

import { application, type Services } from '../application'
import { DIAGNOSTICS_ENABLED, SLOW_THRESHOLD_MS } from '../diagnostics'
import { BaseService, Injectable, Phase, ServicePhase } from '../lifecycle'
import { loggerService } from '../logger'
import { IpcRouter } from './IpcRouter'
import { validateSender } from './sender'

const logger = loggerService.withContext('IpcApiService')

type WindowType = Parameters<Services['WindowManager']['broadcastToType']>[0]

let router: IpcRouter<IpcRoutes> | undefined

/** Registers the handlers of all routes, before the services start; `main/ipcHandlers.ts` lists them. */
export function answerRoutes(handlers: HandlersOf<IpcRoutes>): void {
  router = new IpcRouter(ipcRequestSchemas, handlers)
}

/** Typed IPC between pages and services: requests come in, named events go out. */
@Injectable('IpcApiService')
@ServicePhase(Phase.BeforeReady)
export class IpcApiService extends BaseService {
  protected override onInit(): void {
    // Without the channel's own sender check, because untrusted senders get a reply in the format of this protocol.
    this.ipcHandle(IpcChannel.IpcApi_Request, this.handleRequest, { checkSender: false })
    logger.debug('IpcApi request channel registered')
    this.ipcOn(IpcChannel.Log_Write, (_event, entry: PageLogEntry) => writePageLog(entry))
  }

  /** Sends an event to every window. */
  broadcast<Event extends IpcEvent>(event: Event, payload: IpcEvents[Event]): void {
    application.get('WindowManager').broadcast(IpcChannel.IpcApi_Event, event, payload)
  }

  broadcastToType<Event extends IpcEvent>(type: WindowType, event: Event, payload: IpcEvents[Event]): void {
    application.get('WindowManager').broadcastToType(type, IpcChannel.IpcApi_Event, event, payload)
  }

  /** Sends an event to one window; does nothing if it is closed. */
  send<Event extends IpcEvent>(windowId: string, event: Event, payload: IpcEvents[Event]): void {
    const window = application.get('WindowManager').getWindow(windowId)
    if (window && !window.isDestroyed()) window.page.send(IpcChannel.IpcApi_Event, event, payload)
  }

  /** Handles a request of a page. Never rejects, because errors become replies. */
  handleRequest = async (event: MessageEvent, route: string, input?: unknown): Promise<IpcReply> => {
    if (!validateSender(event)) {
      const message = 'Rejected IpcApi request from untrusted sender'
      logger.warn(message, { route, senderType: event.sender.kind, senderUrl: event.senderFrame?.url })
      return failure(new IpcError(IpcErrorCode.FORBIDDEN_SENDER, `${message}: ${route}`))
    }
    const started = DIAGNOSTICS_ENABLED ? performance.now() : 0
    try {
      const data = await router!.dispatch(route, input, this.makeContext(event))
      return data === undefined ? { ok: true } : { ok: true, data }
    } catch (error) {
      if (!(error instanceof IpcError)) logger.error(`${route} failed`, error)
      return failure(IpcError.from(error))
    } finally {
      if (DIAGNOSTICS_ENABLED) reportSlowRequest(route, performance.now() - started)
    }
  }

  makeContext(event: MessageEvent): HandlerContext {
    return { senderId: application.get('WindowManager').getWindowIdByWebContents(event.sender) ?? null }
  }
}

function failure(error: IpcError): IpcReply {
  const told = error.toJSON()
  return { ok: false, error: { ...told, message: hideSecrets(told.message) } }
}

function writePageLog({ level, source, context, message, values }: PageLogEntry): void {
  const pageLogger = loggerService.withContext(`${source}:${context}`)
  const write = level === 'error' ? pageLogger.error : pageLogger.warn
  write(message, ...values)
}

function reportSlowRequest(route: string, elapsed: number): void {
  if (elapsed <= SLOW_THRESHOLD_MS.ipcHandler) return
  logger.info(`[Diagnostics/ipc-api] ${elapsed.toFixed(1)}ms ${route}`)
}
