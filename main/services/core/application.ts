import { mkdirSync } from 'node:fs'
import path from 'node:path'

import { getErrorMessage } from '@shared/utils/errorMessage'

import type { ServiceName, Services } from '../../serviceList'
import { type ServiceClass, ServiceContainer } from './lifecycle'
import { loggerService } from './logger'
import { buildPathMap, CREATED_ON_USE, type PathKey, type PathMap } from './paths'

const logger = loggerService.withContext('Application')

/** The root of the main process: finds services and paths. */
export class Application {
  private pathMap: PathMap | undefined
  private readonly ensuredKeys = new Set<PathKey>()

  registerAll(services: Readonly<Record<string, ServiceClass>>): void {
    for (const service of Object.values(services)) ServiceContainer.getInstance().register(service)
  }

  get<Name extends ServiceName>(name: Name): Services[Name] {
    return ServiceContainer.getInstance().get(name) as Services[Name]
  }

  /** The service if it is up already, for code that also runs before or without it. */
  getReady<Name extends ServiceName>(name: Name): Services[Name] | undefined {
    const service = ServiceContainer.getInstance().getInstance(name)
    return service?.isReady ? (service as Services[Name]) : undefined
  }

  /** Fixes every path for the life of the process; after the last change of the runtime's own paths. */
  initPathRegistry(): void {
    this.pathMap = buildPathMap()
    this.ensuredKeys.clear()
  }

  getPath(key: PathKey, filename?: string): string {
    if (!this.pathMap) {
      throw new Error(
        `The path '${key}' was asked for before initPathRegistry(), which follows the last change of the runtime's paths`,
      )
    }
    const location = this.pathMap[key]
    this.ensureFolder(key, location)
    if (filename === undefined) return location
    if (path.isAbsolute(filename) || filename.includes('..') || filename.includes(path.sep)) {
      logger.warn(
        `Application.getPath: filename "${filename}" should be a single relative segment (no absolute paths, no '..', no separators). Consider registering a new key in pathRegistry if you need a deeper path.`,
      )
    }
    return path.join(location, filename)
  }

  private ensureFolder(key: PathKey, location: string): void {
    if (this.ensuredKeys.has(key) || !CREATED_ON_USE.has(key)) return
    this.ensuredKeys.add(key)
    const folder = key.endsWith('file') ? path.dirname(location) : location
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
    } catch (error) {
      // The caller meets the failure itself when it uses the path, and can say what it was for.
      logger.warn(
        `application.getPath: mkdir failed for key '${key}' at '${folder}'. Returning path anyway. Error: ${getErrorMessage(error)}`,
      )
    }
  }
}

export const application = new Application()
