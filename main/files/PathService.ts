import fs from 'node:fs/promises'
import path from 'node:path'

import type { FolderChoice } from '@shared/ipc/bridge'
import { IpcChannel } from '@shared/ipc/IpcChannel'

import { application } from '../core/application'
import { bestEffortUnlinkTmp, temporaryPathFor } from '../core/atomicFiles/temporaryFiles'
import { expandHome, isPathInside } from '../core/fs'
import { BaseService, Injectable } from '../core/lifecycle'
import { selectFolder } from './fileDialogs'
import { isRealPathInside } from './pathGuards'

/** Answers what pages ask about folders that the user names. */
@Injectable('PathService')
export class PathService extends BaseService {
  protected override onInit(): void {
    this.ipcHandle(IpcChannel.Path_Resolve, (_event, typed: string) => resolveTypedPath(typed))
    this.ipcHandle(IpcChannel.Path_IsInside, async (_event, child: string, parent: string) => {
      return isPathInside(child, parent) || (await isRealPathInside(child, parent).catch(() => false))
    })
    this.ipcHandle(IpcChannel.Path_HasWritePermission, (_event, folder: string) => isWritableFolder(folder))
    this.ipcHandle(IpcChannel.Dialog_Select, (event, options: FolderChoice) =>
      selectFolder(event.sender, {
        ...options,
        properties: ['openDirectory', ...(options.properties ?? [])],
      }),
    )
  }
}

/** Nothing typed stays nothing; a name alone lies in the user's home. Windows puts quotes around paths that it copies. */
function resolveTypedPath(typed: string): string {
  const text = typed.trim().replace(/^"(.*)"$/s, '$1')
  return text && path.resolve(application.getPath('sys.home'), expandHome(text))
}

/** Only the attempt tells: a right may be missing, and so may room or a disk. */
async function isWritableFolder(folder: string): Promise<boolean> {
  const probe = temporaryPathFor(path.join(folder, 'probe'))
  try {
    await fs.writeFile(probe, '', { flag: 'wx' })
    return true
  } catch {
    return false // That is the answer.
  } finally {
    await bestEffortUnlinkTmp(probe, folder)
  }
}
