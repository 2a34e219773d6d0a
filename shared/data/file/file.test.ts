import { describe, expect, it } from 'vitest'

import {
  AbsoluteFilePathSchema,
  Base64StringSchema,
  avatarStoredId,
  canonicalizeAbsolutePath,
  dirnameSimple,
  fileUrlToPath,
  getFileTypeByExt,
  PhysicalFileMetadataSchema,
  SafeExtSchema,
  sanitizeFilename,
  tagStoredFileRef,
  textExts,
  toFileUrl,
  UrlStringSchema,
  validateFileName,
} from '.'

describe('file names', () => {
  it.each([
    ['CON.txt', 'win32', false],
    ['lpt3', 'win32', false],
    ['lpt3', 'linux', true],
    ['a:b', 'darwin', false],
    ['a:b', 'linux', true],
    ['end.', 'win32', false],
    ['end.', 'linux', true],
    ['.', 'linux', false],
    ['..', 'darwin', false],
    ['..', 'win32', false],
    ['.gitignore', 'linux', true],
    ['字'.repeat(85), 'linux', true],
    ['字'.repeat(86), 'linux', false],
    ['字'.repeat(86), 'win32', true],
    ['a/b', 'linux', false],
    ['', 'linux', false],
  ])('"%s" on %s: %s', (name, platform, valid) => {
    expect(validateFileName(name, platform).valid).toBe(valid)
  })

  it.each([
    ['CON.txt', '_.txt'],
    ['con ', '_'],
    ['  ...', 'untitled'],
    ['..', 'untitled'],
    ['a/b:c*\u0001', 'a_b_c__'],
    ['a'.repeat(300), 'a'.repeat(255)],
    [`${'a'.repeat(254)} tail`, 'a'.repeat(254)],
    [`${'a'.repeat(253)}😀`, 'a'.repeat(253)],
    ['', ''],
  ])('sanitises "%s"', (name, expected) => {
    const sanitized = sanitizeFilename(name)
    expect(sanitized).toBe(expected)
    for (const platform of name ? ['win32', 'darwin', 'linux'] : []) {
      expect(validateFileName(sanitized, platform)).toEqual({ valid: true })
    }
  })
})

describe('paths', () => {
  it.each([
    ['C:/a/./b/../c', 'C:\\a\\c'],
    ['c:\\', 'C:\\'],
    ['/a//b/../../..', '/'],
    ['/home/me/notes/', '/home/me/notes'],
  ])('%s is %s', (path, expected) => {
    expect(canonicalizeAbsolutePath(path)).toBe(expected)
  })

  it.each([
    ['\\\\server\\share', 'UNC paths are not supported'],
    ['a/b', 'path must be absolute'],
    ['/a\0', 'null byte'],
  ])('refuses %s', (path, message) => {
    expect(() => canonicalizeAbsolutePath(path)).toThrow(message)
  })

  it.each([
    ['/a/b', '/a'],
    ['/a', '/'],
    ['C:\\a', 'C:\\'],
    ['C:\\', 'C:\\'],
    ['C:/', 'C:/'],
    ['\\\\srv\\share', '\\\\srv\\share'],
    ['\\\\srv\\share\\x', '\\\\srv\\share'],
    ['file.txt', 'file.txt'],
  ])('%s lies in %s', (path, folder) => {
    expect(dirnameSimple(path)).toBe(folder)
  })

  it.each([
    ['/home/a b/x#1.png', 'file:///home/a%20b/x%231.png', '/home/a b/x#1.png'],
    ['/a/100%.txt', 'file:///a/100%25.txt', '/a/100%.txt'],
    ['C:\\Users\\a\\x.png', 'file:///C:/Users/a/x.png', 'C:/Users/a/x.png'],
    ['\\\\srv\\share\\x.txt', 'file://srv/share/x.txt', '//srv/share/x.txt'],
  ])('%s has the address %s', (path, url, back) => {
    expect(toFileUrl(path)).toBe(url)
    expect(fileUrlToPath(url)).toBe(back)
  })

  it('takes no address of the web for a file', () => {
    expect(() => dirnameSimple('a/b')).toThrow('must be an absolute filesystem path')
    expect(() => fileUrlToPath('https://a/b')).toThrow('Expected a file:// URL')
  })
})

it.each([
  [AbsoluteFilePathSchema, '\\\\server\\share\\x', true],
  [AbsoluteFilePathSchema, 'C:x', false],
  [SafeExtSchema, 'pdf', true],
  [SafeExtSchema, '.pdf', false],
  [Base64StringSchema, 'data:image/png;base64,AAAA', true],
  [Base64StringSchema, 'data:image/png;base64,', false],
  [UrlStringSchema, 'https://example.org/a?b', true],
  [UrlStringSchema, 'ftp://example.org', false],
  [
    PhysicalFileMetadataSchema,
    { kind: 'file', type: 'image', mime: 'image/png', size: 1, createdAt: 0, modifiedAt: 0, width: 3 },
    true,
  ],
  [
    PhysicalFileMetadataSchema,
    { kind: 'file', type: 'text', mime: 'text/plain', size: 1, createdAt: 0, modifiedAt: 0, width: 3 },
    false,
  ],
])('schema %# accepts only what it describes', (schema, value, valid) => {
  expect(schema.safeParse(value).success).toBe(valid)
})

it('counts source code and plain text as text, and nothing binary', () => {
  expect(textExts).toEqual(expect.arrayContaining(['.R', '.md', '.ts', '.rs', '.txt', '.yaml']))
  const binary = ['.pdf', '.docx', '.png', '.mp3', '.zip', '.exe', '.dll', '.so', '.bin', '.sqlite']
  expect(textExts.filter((ext) => binary.includes(ext))).toEqual([])
  expect(new Set(textExts).size).toBe(textExts.length)
})

it.each([
  ['.PNG', 'image'],
  ['JPG', 'image'],
  ['pdf', 'document'],
  ['r', 'text'],
  ['', 'other'],
  ['nothing-known', 'other'],
])('"%s" is of type %s', (ext, type) => {
  expect(getFileTypeByExt(ext)).toBe(type)
})

it('tells a reference to a stored file from an emoji and an address', () => {
  const texts = [tagStoredFileRef('7'), '🙂', 'https://a/file-entry:7', '', 'file-entry:']
  expect(texts.map(avatarStoredId)).toEqual(['7', undefined, undefined, undefined, undefined])
})
