import {
  AbsoluteFilePathSchema,
  type DirectoryTreeOptions,
  rootFromSerialized,
  type TreeMutationPayload,
} from '@shared/data/file'
import { toError } from '@shared/utils/errorMessage'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { applyMutation, indexTree, type TreeState } from './treeState'

const logger = loggerService.withContext('NotesTreeService')

/** Number of attempts to open a folder before giving up; each takes a snapshot. */
const MAX_ACTIVATION_ATTEMPTS = 3

export interface OpenTree {
  state: TreeState
  treeId: string
  /** false when the system has no file watchers left: the tree is correct then, but doesn't follow the disk. */
  isLive: boolean
}

interface TreeListener {
  onOpen: (tree: OpenTree) => void
  onChange: () => void
  onError: (error: Error) => void
}

/** Watches a folder: a snapshot first, then every change to it. The returned function ends that. */
export function watchTree(
  folder: string,
  options: DirectoryTreeOptions | undefined,
  { onOpen, onChange, onError }: TreeListener,
): () => void {
  let attempts = 0
  const ending = new AbortController()
  const { signal } = ending
  let closeCurrent = () => {}

  const open = async (): Promise<boolean> => {
    const rootPath = AbsoluteFilePathSchema.parse(folder)
    const { treeId, snapshot, isLive, revision } = await ipcApi.request('file.tree.create', {
      rootPath,
      options,
    })
    const state = indexTree(rootFromSerialized(snapshot))
    const take = ({ treeId: id, event }: TreeMutationPayload) => {
      if (id !== treeId) return
      if (event.type === 'stopped') void start(new Error(event.message))
      else if (applyMutation(state, event)) {
        attempts = 0 // Watching works, so later failures are counted from zero.
        onChange()
      }
    }
    const stopListening = ipcApi.on('file.tree.mutation', take)
    closeCurrent = () => {
      stopListening()
      ipcApi
        .request('file.tree.dispose', { treeId })
        .catch((error: unknown) => logger.warn('Failed to dispose a directory tree', { error }))
    }
    if (signal.aborted) {
      closeCurrent()
      return true
    }
    const isActive = await ipcApi.request('file.tree.activate', { treeId, revision })
    if (signal.aborted) return true
    if (isActive) onOpen({ state, treeId, isLive })
    else closeCurrent()
    return isActive
  }

  /** Opens the tree, also again after the main process has stopped watching the folder. */
  const start = async (reason?: Error) => {
    closeCurrent()
    closeCurrent = () => {}
    try {
      while (!signal.aborted) {
        if ((attempts += 1) > MAX_ACTIVATION_ATTEMPTS) {
          throw reason ?? new Error(`The folder changes too fast to be shown: ${folder}`)
        }
        if (await open()) return
      }
    } catch (error) {
      if (signal.aborted) return
      logger.error(`Failed to follow a folder: ${folder}`, error as Error)
      onError(toError(error))
    }
  }
  void start()
  return () => {
    ending.abort()
    closeCurrent()
  }
}
