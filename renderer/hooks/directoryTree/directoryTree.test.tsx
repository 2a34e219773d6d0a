import { mainProcess } from '@renderer/services/testing'

import type { TreeMutationEvent } from '@shared/data/file'
import { beforeEach, expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { useDirectoryTree } from '.'

const folder = (path: string, children = {}) => ({ kind: 'directory', path, children })
const file = (path: string) => ({ kind: 'file', path })

let created = 0
const disposed: string[] = []
beforeEach(() => {
  created = 0
  disposed.length = 0
  mainProcess.answer('file.tree.create', () => ({
    treeId: `tree${(created += 1)}`,
    revision: 0,
    snapshot: folder('/n', { a: folder('/n/a', { x: file('/n/a/x') }) }),
    isLive: true,
  }))
  mainProcess.answer('file.tree.activate', () => true)
  mainProcess.answer<{ treeId: string }>('file.tree.dispose', ({ treeId }) => void disposed.push(treeId))
})

let revision = 0
const tell = (treeId: string, event: TreeMutationEvent) =>
  mainProcess.emit('file.tree.mutation', { treeId, revision: (revision += 1), event })
const added = (path: string, kind: 'file' | 'directory' = 'file') => {
  const end = path.lastIndexOf('/')
  return { type: 'added', path, kind, basename: path.slice(end + 1), parentPath: path.slice(0, end) } as const
}

it('follows what happens in a folder', async () => {
  const { result, unmount } = await renderHook(() => useDirectoryTree('/n'))
  const listPaths = () => {
    const paths: string[] = []
    result.current.root?.walk((node) => void paths.push(node.path))
    return paths
  }
  await vi.waitFor(() => expect(listPaths()).toEqual(['/n', '/n/a', '/n/a/x']))
  const { version } = result.current
  tell('tree1', { type: 'renamed', oldPath: '/n/a', newPath: '/n/b', basename: 'b' })
  tell('tree1', added('/n/a', 'directory'))
  tell('tree1', added('/n/b/x'))
  tell('tree1', added('/n/b/y'))
  tell('another', added('/n/z'))
  await vi.waitFor(() => expect(result.current.version).toBeGreaterThan(version))
  expect(listPaths()).toEqual(['/n', '/n/b', '/n/b/x', '/n/b/y', '/n/a'])
  tell('tree1', { type: 'removed', path: '/n/b' })
  tell('tree1', added('/n/b/late'))
  expect(listPaths()).toEqual(['/n', '/n/a'])
  await unmount()
  await vi.waitFor(() => expect(disposed).toEqual(['tree1']))
})

it('asks anew when the folder was no longer followed, and gives up after the third time', async () => {
  const { result } = await renderHook(() => useDirectoryTree('/n'))
  for (const treeId of ['tree1', 'tree2', 'tree3']) {
    await vi.waitFor(() => expect(result.current.treeId).toBe(treeId))
    tell(treeId, { type: 'stopped', message: 'No more watches' })
  }
  await vi.waitFor(() =>
    expect(result.current).toMatchObject({ error: { message: 'No more watches' }, isLoading: false }),
  )
  expect([created, result.current.root]).toEqual([3, undefined])
})
