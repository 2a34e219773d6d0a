import { chmodSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { type TestApp, testApp } from '@tests/support/testApp'
import iconv from 'iconv-lite'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'

import { IpcApiService } from '../core/ipc/IpcApiService'
import { WindowManager } from '../services/windows/WindowManager'
import { listDirectory } from './listing/listDirectory'
import { findFreeName, importMarkdown, isNotesFolder, makeFolder, moveTo, renameTo } from './personalFiles'

const services = { IpcApiService, WindowManager }
let app: TestApp<typeof services>
beforeEach(async () => {
  app = await testApp({ services })
  mkdirSync(at())
})
afterEach(() => app.stop())

const at = (name = '') => path.join(app.folder, 'mine', name)
const put = (name: string, data: string | Uint8Array = name) => {
  mkdirSync(path.dirname(at(name)), { recursive: true })
  writeFileSync(at(name), data)
  return at(name)
}
const names = (folder = '') => readdirSync(at(folder))

describe('a personal file', () => {
  it('is moved and renamed over no other', async () => {
    put('a.md')
    put('b.md')
    put('sub/a.md')
    await expect(renameTo(at('a.md'), 'b', 'file')).rejects.toThrow('Target file already exists')
    await expect(moveTo(at('a.md'), at('sub/a.md'), 'file')).rejects.toThrow('Target file already exists')
    await expect(renameTo(at('a.md'), '../out', 'file')).rejects.toThrow('slashes')
    await expect(moveTo(at('none'), at('x'), 'directory')).rejects.toThrow('Source directory does not exist')
    await renameTo(at('a.md'), 'plan', 'file')
    await moveTo(at('plan.md'), at('new/deep/plan.md'), 'file')
    await renameTo(at('new'), 'old', 'directory')
    // Nor over the very file that it leads to.
    symlinkSync(at('b.md'), at('link.md'))
    await expect(renameTo(at('link.md'), 'b', 'file')).rejects.toThrow('Target file already exists')
    expect(names()).toEqual(['b.md', 'link.md', 'old', 'sub'])
    expect(readFileSync(at('old/deep/plan.md'), 'utf8')).toBe('a.md')
  })

  it('that gets the name of another at the same moment leaves both', async () => {
    const moves = [put('one/plan.md'), put('two/plan.md')].map((file) => moveTo(file, at('plan.md'), 'file'))
    const outcomes = await Promise.allSettled(moves)
    expect(outcomes.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected'])
    expect([...names('one'), ...names('two'), ...names()].filter((name) => name === 'plan.md')).toHaveLength(
      2,
    )
  })

  it('never comes to lie in the folder of the file store', async () => {
    const store = path.join(app.folder, 'userData/Data/Files')
    await expect(moveTo(put('a.md'), path.join(store, 'a.md'), 'file')).rejects.toThrow('FileManager-owned')
    await expect(makeFolder(path.join(store, 'x'))).rejects.toThrow('FileManager-owned')
    await expect(moveTo(path.dirname(store), at('data'), 'directory')).rejects.toThrow('FileManager-owned')
  })
})

it('imports notes with their folders, each under a name of its own, in any encoding', async () => {
  const umlauts = 'Schöne Grüße aus Köln, wo die Bäume grün sind und die Vögel singen'
  const sources = [
    put('from/x/a/b/c/note.md', iconv.encode(umlauts, 'windows-1252')),
    put('from/y/a/b/c/note.markdown', 'second'),
    put('from/y/a/b/c/picture.png'),
  ]
  expect(await importMarkdown([...sources, at('from/missing.md')], at('notes'))).toEqual({
    fileCount: 2,
    folderCount: 3,
    skippedFiles: 1,
    failedFiles: 1,
  })
  const texts = ['note.md', 'note1.md'].map((name) => readFileSync(at(`notes/a/b/c/${name}`), 'utf8'))
  expect(texts.toSorted()).toEqual([umlauts, 'second'])
  expect(await findFreeName(at('notes/a/b/c'), 'x/note', true)).toEqual({ safeName: 'note2', exists: false })
})

it('takes no folder of the system or of the program for notes', async () => {
  mkdirSync(at('notes'))
  const folders = [at('notes'), at('none'), put('file'), '/', '/etc', '', 7, path.join(app.folder, 'appData')]
  const isFree = await Promise.all(folders.map(isNotesFolder))
  expect(isFree).toEqual([true, ...folders.slice(1).map(() => false)])
})

describe('the list of a folder', () => {
  const list = async (options?: Parameters<typeof listDirectory>[1]) =>
    (await listDirectory(at(), options)).map((file) => path.relative(at(), file))
  beforeEach(() => {
    put('src/FileManager.ts')
    put('src/deep/er/manager.test.ts')
    put('src/[id].ts')
    put('docs/.secret/x.md')
    put('node_modules/manager.js')
    put('out/manager.js')
    put('readme.md')
    put('docs/.secret/Re\u0301sume\u0301.txt')
    put('.gitignore', 'out/')
    mkdirSync(at('empty'))
  })

  it.each([
    [{}, ['deep', 'docs', 'empty', 'er', 'src', '[id].ts', 'FileManager.ts', 'readme.md']],
    [{ recursive: false }, ['docs', 'empty', 'src', 'readme.md']],
    [{ recursive: false, includeDirectories: false, includeHidden: true }, ['.gitignore', 'readme.md']],
    [{ fuzzy: false, searchPattern: 'MANAGER', maxDepth: 0 }, ['FileManager.ts', 'manager.test.ts']],
    [{ fuzzy: false, searchPattern: '[id]' }, ['[id].ts']],
    [{ fuzzy: false, searchPattern: '[' }, ['[id].ts']],
    [{ maxEntries: 2 }, ['deep', 'docs']],
    [{ searchPattern: 'fmgr' }, ['FileManager.ts']],
    [{ searchPattern: 'manager', maxDepth: 0 }, ['FileManager.ts', 'manager.test.ts']],
    [{ searchPattern: 'src/man' }, ['FileManager.ts']],
    [
      { searchPattern: 'manager', maxDepth: 0, respectGitignore: false },
      ['FileManager.ts', 'manager.js', 'manager.test.ts'],
    ],
    [{ searchPattern: 'nothing like it' }, []],
    // As macOS stores names.
    [{ searchPattern: 'r\u00E9sum', includeHidden: true }, ['Re\u0301sume\u0301.txt']],
  ])('%o', async (options, expected) => {
    expect((await list(options)).map((file) => path.basename(file)).toSorted()).toEqual(expected.toSorted())
  })

  it('goes on where one folder may not be read', async () => {
    chmodSync(at('docs'), 0)
    expect(await list({ recursive: false })).toContain('docs')
    expect(await list({ searchPattern: 'readme' })).toEqual(['readme.md'])
    chmodSync(at('docs'), 0o755)
    await expect(listDirectory(at('none'))).rejects.toThrow('ENOENT')
    await expect(listDirectory(at('readme.md'))).rejects.toThrow('Path is not a directory')
  })
})
