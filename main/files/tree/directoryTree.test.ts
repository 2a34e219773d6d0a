import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { type DirectoryTreeOptions, rootFromSerialized, type TreeMutationEvent } from '@shared/data/file'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'

import { DirectoryTreeBuilder } from './DirectoryTreeBuilder'

let folder: string
const opened: DirectoryTreeBuilder[] = []
beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'tree-test-'))
})
afterEach(() => {
  for (const builder of opened.splice(0)) builder.dispose()
  rmSync(folder, { recursive: true, force: true })
})

const at = (name: string) => path.join(folder, name)
const put = (...names: string[]) => {
  for (const name of names) {
    mkdirSync(path.dirname(at(name)), { recursive: true })
    if (!name.endsWith('/')) writeFileSync(at(name), name)
    else mkdirSync(at(name), { recursive: true })
  }
}

async function watch(options?: DirectoryTreeOptions, root = folder) {
  const builder = await DirectoryTreeBuilder.create(root, options)
  opened.push(builder)
  const events: TreeMutationEvent[] = []
  /** What a window shows that only hears of the changes. */
  const mirror = rootFromSerialized(builder.snapshot)
  const listPaths = () => {
    const paths: string[] = []
    mirror.walk((node) => {
      if (node !== mirror) paths.push(path.relative(root, node.path) + (node.isTreeDir() ? '/' : ''))
    })
    return paths.toSorted()
  }
  builder.onMutation((event) => {
    events.push(event)
    if (event.type === 'added') {
      const parent = mirror.nodeFromPath(event.parentPath)
      if (!parent?.isTreeDir() || parent.hasChild(event.basename)) throw new Error(`Twice: ${event.path}`)
      const copy = rootFromSerialized({ kind: 'directory', path: event.parentPath, children: { x: event } })
      parent.attachChild(copy.detach(event.basename)!)
    } else if (event.type === 'removed') {
      if (!mirror.nodeFromPath(event.path)?.remove()) throw new Error(`Unknown: ${event.path}`)
    } else if (event.type === 'renamed') {
      mirror.nodeFromPath(event.oldPath)!.path = event.newPath
    }
  })
  return { builder, events, listPaths }
}

describe('a watched folder', () => {
  it('shows what its owner wants to see', async () => {
    put('b.md', 'a/c.TXT', 'a/d.md', '.hidden/x.md', 'node_modules/x.md', 'out/x.md', 'empty/', '.DS_Store')
    writeFileSync(at('.gitignore'), 'out/\n*.txt\n')
    symlinkSync(folder, at('a/loop'))
    const cases: [DirectoryTreeOptions, string[]][] = [
      [{}, ['a/', 'a/d.md', 'a/loop/', 'b.md', 'empty/']],
      [{ maxDepth: 1 }, ['a/', 'b.md', 'empty/']],
      [
        { extensions: ['.txt'], respectGitignore: false },
        ['a/', 'a/c.TXT', 'a/loop/', 'empty/', 'node_modules/', 'out/'],
      ],
      // As notes are shown.
      [
        { extensions: ['.md'], respectGitignore: false, withoutPackages: true },
        ['a/', 'a/d.md', 'a/loop/', 'b.md', 'empty/', 'out/', 'out/x.md'],
      ],
      [{ includeHidden: true, extensions: ['md'], maxDepth: 1 }, ['.hidden/', 'a/', 'b.md', 'empty/']],
    ]
    for (const [options, paths] of cases) expect((await watch(options)).listPaths()).toEqual(paths)
    await expect(watch({}, at('b.md'))).rejects.toThrow('Path is not a directory')
    await expect(watch({}, at('missing'))).rejects.toThrow('ENOENT')
  })

  it('follows thousands of changes made by a script', async () => {
    const { listPaths } = await watch()
    // In a process of its own, as a person's shell would.
    const script = `
      const { mkdirSync, writeFileSync, renameSync, rmSync, readdirSync } = require('node:fs')
      mkdirSync('new/deep/er', { recursive: true })
      for (let i = 0; i < 5000; i++) writeFileSync('new/f' + i, '')
      for (let i = 0; i < 5000; i += 2) renameSync('new/f' + i, 'new/g' + i)
      for (let i = 1; i < 5000; i += 4) rmSync('new/f' + i)
      for (let i = 0; i < 5000; i += 100) renameSync('new/g' + i, 'new/deep/er/g' + i)
      renameSync('new/deep', 'new/moved')
    `
    execFileSync(process.execPath, ['-e', script], { cwd: folder })
    const entries = readdirSync(folder, { recursive: true, withFileTypes: true })
    const paths = entries
      .map(
        (entry) =>
          path.relative(folder, path.join(entry.parentPath, entry.name)) + (entry.isDirectory() ? '/' : ''),
      )
      .toSorted()
    expect(paths.length).toBe(5000 - 1250 + 3)
    await expect.poll(() => listPaths()).toEqual(paths)
  })

  it('watches a folder that took the place of another', async () => {
    put('a/old.md', 'b/new.md')
    const { listPaths } = await watch()
    rmSync(at('a'), { recursive: true })
    renameSync(at('b'), at('a'))
    await expect.poll(() => listPaths()).toEqual(['a/', 'a/new.md'])
    put('a/later.md')
    await expect.poll(() => listPaths()).toEqual(['a/', 'a/later.md', 'a/new.md'])
  })

  it('shows a renamed file and a new one of its old name', async () => {
    put('a/b.md')
    const { builder, events, listPaths } = await watch()
    renameSync(at('a/b.md'), at('a/c.md'))
    expect(builder.rename(at('a/b.md'), at('a/c.md'))).toBe(true)
    put('a/b.md')
    await expect.poll(() => listPaths()).toEqual(['a/', 'a/b.md', 'a/c.md'])
    expect(events.map(({ type }) => type)).toEqual(['renamed', 'added'])
    expect(builder.rename(at('nobody'), at('a/d.md'))).toBe(false)

    renameSync(at('a'), at('z'))
    builder.rename(at('a'), at('z'))
    put('z/later.md')
    await expect.poll(() => listPaths()).toEqual(['z/', 'z/b.md', 'z/c.md', 'z/later.md'])
    renameSync(at('z/c.md'), at('z/.c.md'))
    expect([builder.rename(at('z/c.md'), at('z/.c.md')), events.at(-1)]).toEqual([
      true,
      { type: 'removed', path: at('z/c.md') },
    ])
  })

  it('tells of changed content where somebody wants to know', async () => {
    put('a.md', 'b.md')
    const { events } = await watch({ withStats: true })
    writeFileSync(at('a.md'), 'longer than before')
    await expect
      .poll(() => events)
      .toEqual([{ type: 'updated', path: at('a.md'), stats: expect.objectContaining({ size: 18 }) }])
  })

  it('may come and go', async () => {
    const root = at('later/notes')
    const { builder, listPaths } = await watch({ watchMissingRoot: true }, root)
    expect(listPaths()).toEqual([])
    put('later/notes/a/b.md')
    await expect.poll(() => listPaths()).toEqual(['a/', 'a/b.md'])
    put('later/notes/a/c.md')
    await expect.poll(() => listPaths()).toEqual(['a/', 'a/b.md', 'a/c.md'])
    rmSync(at('later'), { recursive: true })
    await expect.poll(() => listPaths()).toEqual([])
    put('later/notes/d.md')
    await expect.poll(() => listPaths()).toEqual(['d.md'])
    expect(builder.root.path).toBe(root)
  })
})
