import type { WindowApi } from '@shared/ipc/bridge'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { whyUnsafeExternalUrl } from '@shared/utils/externalUrl'

import type { PageTransport } from './channels'
import { createFileApi } from './fileApi'

export function createApi(transport: PageTransport): WindowApi {
  const { invoke, send, on } = transport

  /** Refused here, so that nothing unsafe ever leaves the page; the main process checks again. */
  const openExternal = async (url: string): Promise<void> => {
    const refusal = whyUnsafeExternalUrl(url)
    if (refusal) throw new Error(refusal)
    await invoke(IpcChannel.Shell_OpenExternal, url)
  }

  return {
    ipcApi: {
      request: (route, input) => invoke(IpcChannel.IpcApi_Request, route, input),
      on: (event, callback) =>
        on(IpcChannel.IpcApi_Event, (name: string, payload: Parameters<typeof callback>[0]) => {
          if (name === event) callback(payload)
        }),
    },
    dataApi: {
      request: (request) => invoke(IpcChannel.DataApi_Request, request),
      onDataChanged: (callback) => on(IpcChannel.DataApi_DataChanged, callback),
    },
    preference: {
      get: (key) => invoke(IpcChannel.Preference_Get, key),
      set: (key, value) => invoke(IpcChannel.Preference_Set, key, value),
      getMultipleRaw: (keys) => invoke(IpcChannel.Preference_GetMultipleRaw, keys),
      setMultiple: (values) => invoke(IpcChannel.Preference_SetMultiple, values),
      getAll: () => invoke(IpcChannel.Preference_GetAll),
      subscribe: (keys) => invoke(IpcChannel.Preference_Subscribe, keys),
      onChanged: (callback) => on(IpcChannel.Preference_Changed, callback),
    },
    cache: {
      getAllShared: () => invoke(IpcChannel.Cache_GetAllShared),
      broadcastSync: (message) => send(IpcChannel.Cache_Sync, message),
      onSync: (callback) => on(IpcChannel.Cache_Sync, callback),
    },
    storageMonitor: {
      getHealth: () => invoke(IpcChannel.StorageMonitor_GetHealth),
      onHealthChange: (callback) => on(IpcChannel.StorageMonitor_HealthChanged, callback),
    },
    application: {
      relaunch: () => invoke(IpcChannel.Application_Relaunch),
    },
    log: {
      write: (entry) => send(IpcChannel.Log_Write, entry),
    },
    shell: { openExternal },
    ...createFileApi(transport),
    openExternal,
    resolvePath: (typed) => invoke(IpcChannel.Path_Resolve, typed),
    isPathInside: (path, parent) => invoke(IpcChannel.Path_IsInside, path, parent),
    hasWritePermission: (folder) => invoke(IpcChannel.Path_HasWritePermission, folder),
    select: (options) => invoke(IpcChannel.Dialog_Select, options),
  }
}
