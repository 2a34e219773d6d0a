import { type FSWatcher, watch } from 'node:fs'
import path from 'node:path'

import { isLinux } from '../../core/platform'

/** Something has happened in the folder; to the one of this name, where the system says so. */
type FolderListener = (folder: string, name: string | undefined) => void

/**
 * Hears of changes in folders. Windows and macOS watch a whole tree at once; on Linux each folder takes one of a
 * limited number of watches. It only says where to look: who wants to know what has happened reads the folder.
 */
export class FolderWatcher {
  private readonly watchers = new Map<string, FSWatcher>()

  constructor(
    private readonly onChange: FolderListener,
    private readonly onError: (error: Error) => void,
  ) {}

  /** Throws where the system has no watches left, or doesn't let us in. */
  add(folder: string, { isRecursive = false } = {}): void {
    if (this.watchers.has(folder)) return
    const watcher = watch(folder, { persistent: false, recursive: isRecursive && watchesTrees })
    this.watchers.set(folder, watcher)
    watcher.on('change', (_event, changed) => {
      const file = changed === null ? undefined : path.join(folder, String(changed))
      this.onChange(file ? path.dirname(file) : folder, file && path.basename(file))
    })
    watcher.on('error', (error) => {
      this.remove(folder)
      // Windows reports the end of a watched folder so.
      if ((error as NodeJS.ErrnoException).code === 'EPERM') this.onChange(folder, undefined)
      else this.onError(error)
    })
  }

  remove(folder: string): void {
    this.watchers.get(folder)?.close()
    this.watchers.delete(folder)
  }

  /** With all folders below it. */
  removeTree(folder: string): void {
    const below = folder + path.sep
    for (const watched of this.watchers.keys()) {
      if (watched === folder || watched.startsWith(below)) this.remove(watched)
    }
  }

  close(): void {
    for (const folder of this.watchers.keys()) this.remove(folder)
  }
}

export const watchesTrees = !isLinux
