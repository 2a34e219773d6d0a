import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { expect, it, onTestFinished, vi } from 'vitest'

import { copyTree, measureTree } from './copyTree'

vi.mock('../../../core/platform', async (load) => ({ ...(await load<object>()), isWin: true }))

// Windows lists everything in a cloud folder as links, and lets most people make junctions only.
vi.mock('node:fs/promises', async (load) => {
  const fs = await load<typeof import('node:fs/promises')>()
  return {
    ...fs,
    readdir: async (folder: string, options: { withFileTypes: true }) => {
      const entries = await fs.readdir(folder, options)
      for (const entry of entries) {
        Object.assign(entry, { isDirectory: () => false, isFile: () => false, isSymbolicLink: () => true })
      }
      return entries
    },
    symlink: (text: string, place: string, kind: string) =>
      kind === 'junction'
        ? fs.symlink(text, place)
        : Promise.reject(Object.assign(new Error('not permitted'), { code: 'EPERM' })),
  }
})

// The real one lets few people make the links that this needs.
it.skipIf(process.platform === 'win32')(
  'copies all of a cloud folder on Windows, and what its links lead to',
  async () => {
    const folder = mkdtempSync(path.join(os.tmpdir(), 'copy-tree-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const [source, destination] = ['source', 'work'].map((name) => path.join(folder, name)) as [
      string,
      string,
    ]
    mkdirSync(path.join(source, 'Data/Notes'), { recursive: true })
    mkdirSync(destination)
    writeFileSync(path.join(source, 'Data/Notes/a.md'), 'note')
    symlinkSync('Data/Notes/a.md', path.join(source, 'toFile'))
    symlinkSync('Data/Notes', path.join(source, 'toFolder'))
    symlinkSync('gone', path.join(source, 'dangling'))

    expect(await measureTree(source)).toBe(4)
    const finalPlace = path.join(folder, 'new')
    await copyTree({ source, destination, finalPlace, onBytes: () => {} })
    expect(readFileSync(path.join(destination, 'Data/Notes/a.md'), 'utf8')).toBe('note')
    expect(readFileSync(path.join(destination, 'toFile'), 'utf8')).toBe('note')
    expect(readlinkSync(path.join(destination, 'toFolder'))).toBe(path.join(finalPlace, 'Data/Notes'))
  },
)
