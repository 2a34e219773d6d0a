import { afterAll, afterEach, beforeEach } from 'vitest'

import { runningApps, type StartedApp } from './startApp'

/** A test that fails may leave a program running: it ends with the test, one of a whole file with the file. */
let ofFile = new Set<StartedApp>()

beforeEach(() => void (ofFile = new Set(runningApps)))
afterEach(() => endAll([...runningApps].filter((app) => !ofFile.has(app))))
afterAll(() => endAll(runningApps))

const endAll = async (apps: Iterable<StartedApp>): Promise<void> => {
  await Promise.all(Array.from(apps, (app) => app.stop()))
}
