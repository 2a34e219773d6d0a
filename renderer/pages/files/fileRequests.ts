import { AbsoluteFilePathSchema } from '@shared/data/file'
import type { IpcOutput } from '@shared/ipc'
import {
  type CreatingBatchResult,
  FILE_IPC_BATCH_SIZE,
  FILE_IPC_CREATE_BATCH_SIZE,
  type MutatingBatchResult,
} from '@shared/ipc/file'

import { ipcApi } from '@renderer/services/ipcApi'

function chunk<Item>(items: readonly Item[], size: number): Item[][] {
  const count = Math.ceil(items.length / size)
  return Array.from({ length: count }, (_, index) => items.slice(index * size, (index + 1) * size))
}

/** How each route is asked for several files. */
const inputs = {
  'file.batch_get_metadata': (ids: string[]) => ({
    items: ids.map((id) => ({ key: id, handle: { kind: 'entry' as const, entryId: id } })),
  }),
  'file.batch_get_physical_paths': (ids: string[]) => ({ ids }),
  'file.batch_get_dangling_states': (ids: string[]) => ({ ids }),
}

/** What the main process knows of many files, by their ids. */
export async function requestBatchedFileRecords<Route extends keyof typeof inputs>(
  route: Route,
  ids: readonly string[],
): Promise<IpcOutput<Route>> {
  const records = await Promise.all(
    chunk(ids, FILE_IPC_BATCH_SIZE).map((some) => ipcApi.request(route, inputs[route](some) as never)),
  )
  return Object.assign({}, ...records) as IpcOutput<Route>
}

export async function requestBatchedFileMutation(
  route: 'file.batch_trash' | 'file.batch_restore' | 'file.batch_permanent_delete',
  ids: readonly string[],
): Promise<MutatingBatchResult> {
  const results = await Promise.all(
    chunk(ids, FILE_IPC_BATCH_SIZE).map((some) => ipcApi.request(route, { ids: some })),
  )
  return join(results)
}

/** Keeps copies of files of the disk. */
export async function requestBatchedInternalEntryCreates(
  paths: readonly string[],
): Promise<CreatingBatchResult> {
  const results = await Promise.all(
    chunk(paths, FILE_IPC_CREATE_BATCH_SIZE).map((some) =>
      ipcApi.request('file.batch_create_internal_entries', {
        items: some.map((path) => ({
          source: 'path' as const,
          path: AbsoluteFilePathSchema.parse(path),
          cleanupPolicy: 'manual' as const,
        })),
      }),
    ),
  )
  return join(results)
}

const join = <Success, Failure>(results: { succeeded: Success[]; failed: Failure[] }[]) => ({
  succeeded: results.flatMap(({ succeeded }) => succeeded),
  failed: results.flatMap(({ failed }) => failed),
})
