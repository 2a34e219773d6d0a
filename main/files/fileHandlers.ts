import fs from 'node:fs/promises'
import path from 'node:path'

import {
  fileErrorCodes,
  type FileHandle,
  type FileVersion,
  getFileTypeByExt,
  type PhysicalFileMetadata,
} from '@shared/data/file'
import type { HandlersOf } from '@shared/ipc/define'
import { fileRequestSchemas } from '@shared/ipc/file'
import { IpcError } from '@shared/ipc/IpcError'

import { application } from '../core/application'
import { atomicWriteIfUnchanged } from '../core/atomicFiles/atomicWrite'
import { PathStaleVersionError, readFileVersion } from '../core/atomicFiles/fileVersion'
import { isNodeError, isPathInside } from '../core/fs'
import { readChunk, stat } from './fileOperations'
import { mimeTypeOf } from './mimeTypes'
import { isRealPathInside } from './pathGuards'

const notYet = (route: string) => () => {
  throw new Error(`"${route}" can't be answered yet`)
}

type FileHandlers = HandlersOf<typeof fileRequestSchemas>

export const fileHandlers = {
  ...Object.fromEntries(Object.keys(fileRequestSchemas).map((route) => [route, notYet(route)])),
  'file.read': async ({ handle, options }) => {
    const file = pathOf(handle)
    const { content, version } = await readConsistently(file, () =>
      options.mode === 'full' ? fs.readFile(file) : readChunk(file, options.offset, options.length),
    )
    return { content, mime: mimeTypeOf(file), version }
  },
  'file.write_if_unchanged': ({ handle, data, expectedVersion }) =>
    overwrite(pathOf(handle), data, expectedVersion),
  'file.get_metadata': (handle) => describeFile(pathOf(handle)),
} as Partial<FileHandlers> as FileHandlers

function pathOf(handle: FileHandle): string {
  if (handle.kind === 'path') return handle.path
  throw new Error('Files of the store have no routes yet')
}

const READ_ATTEMPTS = 3

/** Reads again when the file changes meanwhile: a version that belongs to other bytes would let a stale draft through. */
async function readConsistently(
  file: string,
  read: () => Promise<Uint8Array<ArrayBuffer>>,
): Promise<{ content: Uint8Array<ArrayBuffer>; version: FileVersion }> {
  for (let attempt = 1; ; attempt += 1) {
    const version = await readFileVersion(file)
    const content = await read()
    const after = await readFileVersion(file)
    if (after.mtime === version.mtime && after.size === version.size) return { content, version }
    if (attempt === READ_ATTEMPTS) throw new Error(`The file keeps changing while it is read: ${file}`)
  }
}

async function overwrite(file: string, data: Uint8Array, expected: FileVersion): Promise<FileVersion> {
  await refuseOwnStore(file)
  // A link stays one, and a script stays executable.
  const target = await fs.realpath(file)
  const { mode } = await fs.stat(target)
  try {
    return await atomicWriteIfUnchanged(target, data, expected, undefined, { mode: mode & 0o7777 })
  } catch (error) {
    if (!(error instanceof PathStaleVersionError)) throw error
    throw new IpcError(fileErrorCodes.STALE_VERSION, error.message)
  }
}

/** Kept files have records beside them, which know their size and content. */
async function refuseOwnStore(file: string): Promise<void> {
  const store = application.getPath('feature.files.data')
  if (isPathInside(file, store) || (await isRealPathInside(file, store))) {
    throw new Error(`Raw path mutation overlaps FileManager-owned storage: ${file}`)
  }
}

async function describeFile(file: string): Promise<PhysicalFileMetadata | null> {
  try {
    const { isDirectory, size, createdAt, modifiedAt } = await stat(file)
    const common = { size, createdAt: createdAt || modifiedAt, modifiedAt }
    if (isDirectory) return { kind: 'directory', ...common }
    return { kind: 'file', type: getFileTypeByExt(path.extname(file)), mime: mimeTypeOf(file), ...common }
  } catch (error) {
    if (isNodeError(error, 'ENOENT') || isNodeError(error, 'ENOTDIR')) return null
    throw error
  }
}
