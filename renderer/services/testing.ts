import type { DataChangeEffect } from '@shared/data/api'
import type { HttpMethod } from '@shared/data/api/define'
import { DataApiErrorFactory, toDataApiError } from '@shared/data/api/errors'
import type { DataRequest } from '@shared/data/api/transport'
import type { CacheEntry, CacheSyncMessage } from '@shared/data/cache'
import { DefaultPreferences, type PreferenceKey, type Preferences } from '@shared/data/preference'
import type { IpcEvent, IpcEvents, IpcRoute } from '@shared/ipc'
import type { PageLogEntry, StorageHealth, WindowApi } from '@shared/ipc/bridge'
import { IpcError, IpcErrorCode } from '@shared/ipc/IpcError'

type Handler = (request: DataRequest) => unknown

function listeners<Args extends unknown[]>() {
  const all = new Set<(...args: Args) => void>()
  return {
    on(listener: (...args: Args) => void) {
      all.add(listener)
      return () => void all.delete(listener)
    },
    tell: (...args: Args) => all.forEach((listener) => listener(...structuredClone(args))),
  }
}

const dataChanges = listeners<[DataChangeEffect[]]>()
const preferenceChanges = listeners<[PreferenceKey, unknown]>()
const cacheSyncs = listeners<[CacheSyncMessage]>()
const ipcEvents = listeners<[string, unknown]>()
const healthChanges = listeners<[StorageHealth]>()
const dataHandlers = new Map<string, Handler>()
const ipcHandlers = new Map<string, (input: unknown) => unknown>()

/**
 * The main process of a page test: import this module before everything that talks to it. It keeps preferences and
 * shared values as the real one does; the data API and the typed routes answer what the test says.
 *
 *     mainProcess.serve('GET', '/topics', () => ({ items: [] }))
 */
export const mainProcess = {
  preferences: { ...DefaultPreferences.default } as Preferences,
  sharedCache: {} as Record<string, CacheEntry>,
  /** Every request of the data API, oldest first. */
  requests: [] as DataRequest[],
  logged: [] as PageLogEntry[],
  synced: [] as CacheSyncMessage[],

  /** The concrete path; a request that nobody serves is not found. */
  serve(method: HttpMethod, path: string, handler: Handler): void {
    dataHandlers.set(`${method} ${path}`, handler)
  },
  answer<Input>(route: IpcRoute, handler: (input: Input) => unknown): void {
    ipcHandlers.set(route, handler as (input: unknown) => unknown)
  },
  tellDataChange: dataChanges.tell,
  emit: <Event extends IpcEvent>(event: Event, payload: IpcEvents[Event]) => ipcEvents.tell(event, payload),

  /** As another window does. */
  setPreference<Key extends PreferenceKey>(key: Key, value: Preferences[Key]): void {
    mainProcess.preferences[key] = value
    preferenceChanges.tell(key, value)
  },
  syncCache: cacheSyncs.tell,
  tellStorageHealth: (level: StorageHealth['level']) => healthChanges.tell({ ...health, level }),
}

const health: StorageHealth = { level: 'ok', freeBytes: 0, totalBytes: 0, checkedAt: 0 }

const wire = <Value>(value: Value) => Promise.resolve().then(() => structuredClone(value))

const api: Partial<WindowApi> = {
  dataApi: {
    async request(request) {
      mainProcess.requests.push(structuredClone(request))
      const handler = dataHandlers.get(`${request.method} ${request.path}`)
      try {
        if (!handler) throw DataApiErrorFactory.notFound('Path', request.path)
        return await wire({ id: request.id, status: 200, data: await handler(request) })
      } catch (error) {
        const failure = toDataApiError(error).toJSON()
        return { id: request.id, status: failure.status, error: failure }
      }
    },
    onDataChanged: dataChanges.on,
  },
  ipcApi: {
    async request(route, input) {
      const handler = ipcHandlers.get(route)
      try {
        if (!handler) throw new IpcError(IpcErrorCode.ROUTE_NOT_FOUND, route)
        return { ok: true, data: await wire(await handler(input)) }
      } catch (error) {
        return { ok: false, error: IpcError.from(error).toJSON() }
      }
    },
    on: (event, callback) => ipcEvents.on((name, payload) => name === event && callback(payload as never)),
  },
  preference: {
    get: (key) => wire(mainProcess.preferences[key]),
    getMultipleRaw: (keys) =>
      wire(Object.fromEntries(keys.map((key) => [key, mainProcess.preferences[key]])) as never),
    getAll: () => wire(mainProcess.preferences),
    set: async (key, value) => {
      await wire(null)
      mainProcess.setPreference(key, value)
    },
    setMultiple: async (values) => {
      await wire(null)
      for (const [key, value] of Object.entries(values))
        mainProcess.setPreference(key as 'app.language', value as null)
    },
    subscribe: () => wire(undefined),
    onChanged: preferenceChanges.on,
  },
  cache: {
    getAllShared: () => wire(mainProcess.sharedCache),
    broadcastSync: (message) => void mainProcess.synced.push(structuredClone(message)),
    onSync: cacheSyncs.on,
  },
  storageMonitor: { getHealth: () => wire(health), onHealthChange: healthChanges.on },
  log: { write: (entry) => void mainProcess.logged.push(entry) },
}

// A test's output shows warnings and errors alone.
Object.assign(console, { debug() {}, info() {} })
Object.assign(window, {
  api,
  runtime: {
    process: { platform: 'linux', env: { NODE_ENV: 'development' } },
    ipc: { on: () => () => {}, send: () => {}, invoke: () => wire(undefined) },
  },
})
