import { type MessageEvent, messages, type Unsubscribe } from '@runtime'

import { DataApiErrorFactory, ErrorCode, toDataApiError, type DataApiError } from '@shared/data/api/errors'
import type { DataRequest, DataResponse } from '@shared/data/api/transport'
import { IpcChannel } from '@shared/ipc/IpcChannel'

import { validateSender } from '../../core/ipc/sender'
import { loggerService } from '../../core/logger'
import type { ApiServer } from './ApiServer'

const logger = loggerService.withContext('DataApi:IpcAdapter')

/** Lets the application's own pages, and nobody else, talk to the server. */
export class IpcAdapter {
  private stopAnswering: Unsubscribe | undefined

  constructor(private readonly server: ApiServer) {}

  setup(): void {
    if (this.stopAnswering) {
      logger.warn('IPC handlers already initialized')
      return
    }
    this.stopAnswering = messages.handle(IpcChannel.DataApi_Request, this.answer)
  }

  isTrustedSender(event: MessageEvent, context: string): boolean {
    if (validateSender(event)) return true
    logger.warn(`Rejected DataApi ${context} from untrusted sender`, {
      senderType: event.sender.kind,
      senderUrl: event.senderFrame?.url,
    })
    return false
  }

  dispose(): void {
    if (!this.stopAnswering) return
    logger.debug('Removing IPC handlers...')
    this.stopAnswering()
    this.stopAnswering = undefined
    logger.debug('IPC handlers removed')
  }

  private readonly answer = async (event: MessageEvent, request: DataRequest): Promise<DataResponse> => {
    const what = `${request?.method} ${request?.path}`
    if (!this.isTrustedSender(event, `request ${what}`)) {
      return refuse(request, DataApiErrorFactory.create(ErrorCode.PERMISSION_DENIED, 'Untrusted IPC sender'))
    }
    try {
      return await this.server.handleRequest(request)
    } catch (error) {
      logger.error(`Data request failed: ${what}`, error)
      return refuse(request, toDataApiError(error, what))
    }
  }
}

function refuse(request: DataRequest | undefined, error: DataApiError): DataResponse {
  return {
    id: request?.id ?? '',
    status: error.status,
    error: error.toJSON(),
    metadata: { duration: 0, timestamp: Date.now() },
  }
}
