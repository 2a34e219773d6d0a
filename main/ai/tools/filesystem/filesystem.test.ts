import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { beforeEach, describe, expect, it } from 'vitest'

import { DbService } from '@main/data/db/DbService'
import { testApp } from '@tests/support/testApp'

import { createInMemoryMcpServer } from '@main/mcp/builtin'
import { replaceWithFuzzyMatch } from './replaceWithFuzzyMatch'

let outside: string
let root: string
let call: (name: string, input?: object) => Promise<string>

beforeEach(async () => {
  const app = await testApp({ services: { DbService } })
  outside = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'vorelith-outside-')))
  root = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'vorelith-root-')))
  const server = await createInMemoryMcpServer('@zentri/filesystem', [root])
  const client = new Client({ name: 'test', version: '1' })
  const [here, there] = InMemoryTransport.createLinkedPair()
  await Promise.all([server.connect(there), client.connect(here)])
  call = async (name, input) => {
    const { content } = await client.callTool({ name, arguments: input as Record<string, unknown> })
    return (content as { text: string }[])[0]!.text
  }
  return async () => {
    await client.close()
    await app.stop()
  }
})

const put = (name: string, text = name) => {
  mkdirSync(path.dirname(path.join(root, name)), { recursive: true })
  writeFileSync(path.join(root, name), text)
}
const read = (name: string) => readFileSync(path.join(root, name), 'utf8')

describe('the folder', () => {
  beforeEach(() => {
    writeFileSync(path.join(outside, 'secret.txt'), 'mine')
    symlinkSync(outside, path.join(root, 'way-out'))
  })

  it.each([
    ['read', { file_path: 'way-out/secret.txt' }],
    ['read', { file_path: '../vorelith-outside/secret.txt' }],
    ['write', { file_path: 'way-out/new.txt', content: 'a' }],
    ['edit', { file_path: 'way-out/secret.txt', old_string: 'mine', new_string: 'yours' }],
    ['ls', { path: 'way-out' }],
    ['grep', { path: 'way-out', pattern: 'mine' }],
    ['delete', { path: 'way-out/secret.txt' }],
    ['delete', { path: '.', recursive: true }],
    ['delete', { path: '..', recursive: true }],
  ])('is not left by %s with %j', async (name, input) => {
    expect(await call(name, input)).toMatch(/^Error: Access denied: Path is outside the configured/)
    expect(readFileSync(path.join(outside, 'secret.txt'), 'utf8')).toBe('mine')
    expect(existsSync(root)).toBe(true)
  })

  it('loses a link that is deleted, and nothing of what it led to', async () => {
    put('notes/a.txt')
    symlinkSync(path.join(root, 'notes'), path.join(root, 'shortcut'))
    expect(await call('delete', { path: 'shortcut', recursive: true })).toBe('File deleted: shortcut')
    expect(await call('delete', { path: 'way-out' })).toBe('File deleted: way-out')
    expect(read('notes/a.txt')).toBe('notes/a.txt')
    expect(existsSync(path.join(outside, 'secret.txt'))).toBe(true)
    expect(await call('delete', { path: 'notes' })).toContain('Directory not empty: notes')
  })

  it('is searched by names and contents, without ways out and rubbish', async () => {
    for (const name of ['a.ts', 'deep/b.ts', 'node_modules/c.ts', 'd.md']) put(name, `fox in ${name}`)
    utimesSync(path.join(root, 'a.ts'), 0, 0)
    expect(await call('glob', { pattern: '*.ts' })).toBe([`${root}/deep/b.ts`, `${root}/a.ts`].join('\n'))
    expect(await call('glob', { pattern: 'secret*' })).toBe(
      `No files found matching pattern "secret*" in ${root}`,
    )
    expect(await call('grep', { pattern: 'fo+x', include: '*.md' })).toBe(`${root}/d.md:1:fox in d.md`)
    expect(await call('grep', { pattern: '(' })).toMatch(/^Error: Search failed: .*unclosed group/s)
    for (let index = 0; index < 101; index += 1) {
      put(`many/${index % 7}/${index}.log`)
      utimesSync(path.join(root, `many/${index % 7}/${index}.log`), index, index)
    }
    const newest = (await call('glob', { pattern: '*.log' })).split('\n')
    expect(newest).toHaveLength(102)
    expect(newest.slice(0, 100)).toEqual(
      Array.from({ length: 100 }, (_, place) => `${root}/many/${(100 - place) % 7}/${100 - place}.log`),
    )
  })
})

it('lists a tree, folders first, and reads a window of a file', async () => {
  put('b/c.txt')
  put('.env')
  put('a.txt', 'one\ntwo\nthree')
  expect(await call('ls', { recursive: true })).toBe(
    `Directory: ${root}\n\n├── 📁 b\n│   └── 📄 c.txt\n└── 📄 a.txt`,
  )
  expect(await call('read', { file_path: 'a.txt', offset: 2, limit: 1 })).toBe(
    'File: a.txt\nLines 2 to 2 of 3\n\n     2\ttwo\n\n(1 more lines not shown)',
  )
  expect(await call('read', { file_path: 'a.txt', offset: 4 })).toBe(
    'Error: Invalid offset: 4. File has 3 lines.',
  )
  writeFileSync(path.join(root, 'utf16.txt'), Buffer.from('\ufeffhello there', 'utf16le'))
  expect(await call('read', { file_path: 'utf16.txt' })).not.toContain('Error')
  writeFileSync(path.join(root, 'picture'), Buffer.from([137, 80, 0, 0, 1, 2, 3, 0, 0, 0]))
  expect(await call('read', { file_path: 'picture' })).toBe('Error: Cannot read binary file: picture')
  expect(await call('read')).toMatch(/^Error: Invalid arguments for read/)
})

it('writes and edits files without losing what another call has written', async () => {
  expect(await call('write', { file_path: 'new/a.txt', content: 'grün\n' })).toBe(
    'Created file: new/a.txt\nSize: 6 bytes\nLines: 2',
  )
  await call('write', { file_path: 'list.txt', content: '0 1 2 3 4' })
  const edits = [0, 1, 2, 3, 4].map((number) =>
    call('edit', { file_path: 'list.txt', old_string: `${number}`, new_string: `<${number + 5}>` }),
  )
  await Promise.all(edits)
  expect(read('list.txt')).toBe('<5> <6> <7> <8> <9>')
  const latin = Buffer.from('gr\xfcn and blue', 'latin1')
  writeFileSync(path.join(root, 'latin.txt'), latin)
  expect(await call('edit', { file_path: 'latin.txt', old_string: 'blue', new_string: 'red' })).toMatch(
    /not UTF-8/,
  )
  expect(readFileSync(path.join(root, 'latin.txt'))).toEqual(latin)
})

describe('a quoted text', () => {
  const code = 'function a() {\n    const x  = 1\n    return x\n}\n'
  it.each([
    ['with other indentation', '  const x  = 1\n  return x', 'X', 'function a() {\nX\n}\n'],
    ['with other blanks', 'const x = 1', 'X', 'function a() {\nX\n    return x\n}\n'],
    ['with written escapes', '1\\n    return', 'X', 'function a() {\n    const x  = X x\n}\n'],
    ['with blanks around it', '\nreturn x\n\n', '$& $$', 'function a() {\n    const x  = 1\n$& $$\n}\n'],
    ['with a wrong line between', 'function a() {\nconst y = 2\nreturn x\n}', 'X', 'X\n'],
  ])('is found %s', (_, oldText, newText, result) => {
    expect(replaceWithFuzzyMatch(code, oldText, newText)).toBe(result)
  })

  it.each([
    ['a', 'a', 'must be different'],
    ['nowhere', 'x', 'not found'],
    ['x', 'y', 'Found multiple matches'],
    ['function a() {\nconst y = 2\nreturn y\n}', 'x', 'not found'],
  ])('%j is refused', (oldText, newText, message) => {
    expect(() => replaceWithFuzzyMatch(code, oldText, newText)).toThrow(message)
  })

  it.each([
    ['a\r\nb\r\nc\r\n', 'a\nb', 'x\ny\nz', 'x\r\ny\r\nz\r\nc\r\n'],
    ['a\r\nb\nc', 'b', 'x\ny', 'a\r\nx\ny\nc'],
  ])('leaves the line ends of %j as they are', (content, oldText, newText, result) => {
    expect(replaceWithFuzzyMatch(content, oldText, newText)).toBe(result)
  })

  it('is replaced everywhere when that is asked for', () => {
    expect(replaceWithFuzzyMatch('a b a', 'a', '$&', true)).toBe('$& b $&')
  })
})
