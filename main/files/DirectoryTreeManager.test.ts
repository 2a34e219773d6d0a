import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { type DirectoryTreeOptions, AbsoluteFilePathSchema } from '@shared/data/file'
import { FakeWindow } from '@tests/support/fakeWindow'
import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, expect, it } from 'vitest'

import { IpcApiService } from '../core/ipc/IpcApiService'
import { CacheService } from '../data/CacheService'
import { WindowManager } from '../services/windows/WindowManager'
import { WindowType } from '../services/windows/windowTypes'
import { DirectoryTreeManager } from './DirectoryTreeManager'
import { fileHandlers } from './fileHandlers'

const services = { CacheService, IpcApiService, WindowManager, DirectoryTreeManager }
let app: TestApp<typeof services>
let folder: string
beforeEach(async () => {
  app = await testApp({ services })
  folder = path.join(app.folder, 'notes')
  mkdirSync(folder)
  writeFileSync(path.join(folder, 'a.md'), '')
})
afterEach(() => app.stop())

function openWindow() {
  const senderId = app.get('WindowManager').open(WindowType.SubWindow)
  const window = app.get('WindowManager').getWindow(senderId) as FakeWindow
  const context = { senderId }
  const create = async (options?: DirectoryTreeOptions) =>
    fileHandlers['file.tree.create']({ rootPath: AbsoluteFilePathSchema.parse(folder), options }, context)
  const activate = (treeId: string, revision = 0) =>
    fileHandlers['file.tree.activate']({ treeId, revision }, context)
  const dispose = (treeId: string) => fileHandlers['file.tree.dispose']({ treeId }, context)
  /** Revision and path of each change that the window has heard of. */
  const heard = (treeId: string) =>
    window.page.sent
      .filter(([, name]) => name === 'file.tree.mutation')
      .map(([, , payload]) => payload as { treeId: string; revision: number; event: { path: string } })
      .filter((payload) => payload.treeId === treeId)
      .map(({ revision, event }) => `${revision} ${path.basename(event.path)}`)
  return { window, create, activate, dispose, heard }
}
const put = (name: string) => writeFileSync(path.join(folder, name), '')

it('gives each window its own numbers, and holds changes back until it has the snapshot', async () => {
  const [one, other] = [openWindow(), openWindow()]
  const first = await one.create({ extensions: ['md', 'txt'] })
  expect(first).toMatchObject({ revision: 0, isLive: true, snapshot: { children: { 'a.md': {} } } })
  expect(one.activate(first.treeId, 1)).toBe(false)
  expect(one.activate(first.treeId)).toBe(true)
  put('b.md')
  await expect.poll(() => one.heard(first.treeId)).toEqual(['1 b.md'])

  const second = await other.create({ extensions: ['txt', 'md'] })
  expect(Object.keys(second.snapshot.children!)).toEqual(['a.md', 'b.md'])
  put('c.md')
  await expect.poll(() => one.heard(first.treeId)).toEqual(['1 b.md', '2 c.md'])
  expect(other.heard(second.treeId)).toEqual([])
  expect([one.activate(second.treeId), other.activate(second.treeId)]).toEqual([false, true])
  expect(other.heard(second.treeId)).toEqual(['1 c.md'])
})

it('keeps a tree for a while, but not for a window that is gone', async () => {
  const [one, other] = [openWindow(), openWindow()]
  const first = await one.create()
  one.activate(first.treeId)
  other.dispose(first.treeId)
  put('b.md')
  await expect.poll(() => one.heard(first.treeId)).toEqual(['1 b.md'])
  one.window.destroy()
  expect(one.activate(first.treeId)).toBe(false)
  const again = await other.create()
  expect(again.treeId).not.toBe(first.treeId)
  expect(Object.keys(again.snapshot.children!)).toEqual(['a.md', 'b.md'])
})

it('fails for a folder that is missing, and tries again when asked again', async () => {
  const { create } = openWindow()
  rmSync(folder, { recursive: true })
  await expect(create()).rejects.toThrow('ENOENT')
  mkdirSync(folder)
  expect((await create()).snapshot.children).toEqual({})
  await expect(async () =>
    fileHandlers['file.tree.create']({ rootPath: '/' as never }, { senderId: null }),
  ).rejects.toThrow('file.tree.create requires a managed window sender')
})
