import { application } from './core/application'
import { answerRoutes } from './core/ipc/IpcApiService'
import { loggerService } from './core/logger'
import { modelService } from './data/model/ModelService'
import { ipcHandlers } from './ipcHandlers'
import { linkActions } from './linkActions'
import { serviceList } from './serviceList'
import { actOnLinks } from './services/protocol/ProtocolService'

const logger = loggerService.withContext('Main')

/** Loading this file takes longer than all before it, so the first window is ordered by then. */
export function registerOthers(): void {
  application.registerAll(serviceList)
  answerRoutes(ipcHandlers)
  actOnLinks(linkActions)
}

/** The first page asks for them in a moment, and the catalogue behind them is put in order with the first question. */
export function prepareModels(): void {
  try {
    modelService.list({ enabled: true })
  } catch (error) {
    logger.error('The models can not be read', error) // The page asks again, and tells the person.
  }
}
