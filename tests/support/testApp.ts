import { mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { app as runtime } from '@runtime'
import { setProgramPatience } from '@runtime/desktop/askProgram'
import { replaceWindows } from '@runtime/windows'

import { SeedRunner } from '@main/data/db/seeds/SeedRunner'
import { application } from '@main/core/application'
import { bootConfigService } from '@main/core/bootConfig'
import { loggerService } from '@main/core/logger'
import { LifecycleManager, Phase, type ServiceClass, ServiceContainer } from '@main/core/lifecycle'

import { fakeWindow } from './fakeWindow'
import { PATIENCE_MS } from './patienceMs'

replaceWindows(fakeWindow)
setProgramPatience(PATIENCE_MS)

type ServiceClasses = Readonly<Record<string, ServiceClass>>

export interface TestApp<Classes extends ServiceClasses> {
  /** The profile's folder: home, user data, temporary files, all below it. */
  folder: string
  get<Name extends keyof Classes & string>(name: Name): InstanceType<Classes[Name]>
  /** Stops the services, as a quit does, and removes the profile. */
  stop(): Promise<void>
  /**
   * Stops and starts again on the same profile, as a person does who quits and comes back. `gate` is what comes before
   * the services.
   */
  restart(gate?: () => Promise<void>): Promise<void>
  [Symbol.asyncDispose](): Promise<void>
}

const FOLDERS = ['home', 'appData', 'userData', 'temp', 'logs', 'downloads', 'documents', 'desktop'] as const

/** Loaded only for tests that use it: the handlers bring the whole program with them. */
async function handInRoutes(): Promise<void> {
  const [{ answerRoutes }, { ipcHandlers }] = await Promise.all([
    import('@main/core/ipc/IpcApiService'),
    import('@main/ipcHandlers'),
  ])
  answerRoutes(ipcHandlers)
}

const { isDone } = SeedRunner.prototype

/**
 * Real services on a temporary profile, without runtime and browser: windows are a `FakeWindow` each. Only the
 * services given exist.
 *
 *     await using app = await testApp({ services: { DbService } })
 *     app.get('DbService').getDb()
 */
export async function testApp<Classes extends ServiceClasses>({
  services,
  seeded = false,
}: {
  services: Classes
  /** With all that a new user finds; most tests want to begin with nothing. */
  seeded?: boolean
}): Promise<TestApp<Classes>> {
  SeedRunner.prototype.isDone = seeded ? isDone : () => true
  const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-test-'))
  for (const name of FOLDERS) runtime.setPath(name, path.join(folder, name))
  bootConfigService.useFile(path.join(folder, 'home/.zentristudio/boot-config.json'))

  const start = async (): Promise<void> => {
    ServiceContainer.reset()
    LifecycleManager.reset()
    application.initPathRegistry()
    application.registerAll(services)
    if ('IpcApiService' in services) await handInRoutes()
    const manager = LifecycleManager.getInstance()
    await Promise.all([manager.startPhase(Phase.Background), manager.startPhase(Phase.BeforeReady)])
    await manager.startPhase(Phase.WhenReady)
    manager.allReady()
  }
  const end = async (): Promise<void> => {
    await LifecycleManager.getInstance().stopAll()
    await LifecycleManager.getInstance().destroyAll()
  }
  const stop = async (): Promise<void> => {
    await end()
    SeedRunner.prototype.isDone = isDone
    loggerService.finish()
    // A program that was just ended may still write its last file.
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }

  await start()
  return {
    folder,
    get: (name) => ServiceContainer.getInstance().get(name) as never,
    stop,
    restart: async (gate) => {
      await end()
      await gate?.()
      await start()
    },
    [Symbol.asyncDispose]: stop,
  }
}
