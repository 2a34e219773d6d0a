import type { DataChangeEffect } from '../data/api'
import type { DataRequest, DataResponse } from '../data/api/transport'
import type { CacheEntry, CacheSyncMessage } from '../data/cache'
import type { PreferenceKey, Preferences } from '../data/preference'
import type { FileBridge, FsBridge } from './fileBridge'
import type { IpcEvent, IpcEvents } from './index'
import type { IpcReply } from './IpcError'

/**
 * What the bridge puts into every page before the page's own scripts run: `window.api`, grouped by subject, and
 * `window.runtime`, named channels for the few pages that use them directly. A subsystem that serves
 * pages in a way of its own adds its group here and in bridge/api.ts.
 */
export interface WindowApi {
  ipcApi: {
    request(route: string, input?: unknown): Promise<IpcReply>
    on<Event extends IpcEvent>(event: Event, callback: (payload: IpcEvents[Event]) => void): Unsubscribe
  }
  dataApi: {
    request(request: DataRequest): Promise<DataResponse>
    onDataChanged(callback: (effects: DataChangeEffect[]) => void): Unsubscribe
  }
  preference: {
    get<Key extends PreferenceKey>(key: Key): Promise<Preferences[Key]>
    set<Key extends PreferenceKey>(key: Key, value: Preferences[Key]): Promise<void>
    getMultipleRaw<Key extends PreferenceKey>(keys: Key[]): Promise<Pick<Preferences, Key>>
    setMultiple(values: Partial<Preferences>): Promise<void>
    getAll(): Promise<Preferences>
    subscribe(keys: PreferenceKey[]): Promise<void>
    onChanged(callback: (key: PreferenceKey, value: unknown) => void): Unsubscribe
  }
  cache: {
    getAllShared(): Promise<Record<string, CacheEntry>>
    broadcastSync(message: CacheSyncMessage): void
    onSync(callback: (message: CacheSyncMessage) => void): Unsubscribe
  }
  storageMonitor: {
    getHealth(): Promise<StorageHealth>
    onHealthChange(callback: (health: StorageHealth) => void): Unsubscribe
  }
  application: {
    relaunch(): Promise<void>
  }
  log: {
    /** Writes an entry to the log of the main process. */
    write(entry: PageLogEntry): void
  }
  shell: {
    openExternal(url: string): Promise<void>
  }
  file: FileBridge
  fs: FsBridge
  /** Opens an address with the system's program for it; refuses the schemes that could start a local program. */
  openExternal(url: string): Promise<void>
  /** Returns the absolute path for one that the user typed, where "~" is the home folder. */
  resolvePath(typed: string): Promise<string>
  isPathInside(path: string, parent: string): Promise<boolean>
  /** Whether the folder exists and the program may write into it. */
  hasWritePermission(folder: string): Promise<boolean>
  /** Lets the user choose a folder; undefined when they cancel. */
  select(options: FolderChoice): Promise<string | undefined>
}

export interface FolderChoice {
  title?: string
  properties?: ('openDirectory' | 'createDirectory')[]
}

export type Unsubscribe = () => void

/** Free space on the disk that holds the user data. */
export interface StorageHealth {
  level: 'ok' | 'low'
  freeBytes: number
  totalBytes: number
  /** Milliseconds since 1970; 0 before the first check. */
  checkedAt: number
}

export interface PageLogEntry {
  level: 'error' | 'warn'
  /** The kind of window, as its page names itself. */
  source: string
  context: string
  message: string
  values: unknown[]
}

/** Listeners get an empty event object first, for compatibility with older ones. */
export type ChannelListener = (event: object, ...args: never[]) => void

export interface PageRuntime {
  /** Only the channels that belong to the page; all others are refused. */
  ipc: {
    invoke<Reply = unknown>(channel: string, ...args: unknown[]): Promise<Reply>
    send(channel: string, ...args: unknown[]): void
    on(channel: string, listener: ChannelListener): Unsubscribe
    removeListener(channel: string, listener: ChannelListener): void
  }
  process: {
    platform: 'darwin' | 'win32' | 'linux'
    env: { NODE_ENV?: string; ZS_DIAGNOSTICS?: string }
  }
}

declare global {
  interface Window {
    /** Absent in the pages that show a data relocation or migration. */
    api: WindowApi
    runtime: PageRuntime
  }
}
