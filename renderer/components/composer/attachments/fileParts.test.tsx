import { mainProcess } from '@renderer/services/testing'

import { beforeEach, expect, it, vi } from 'vitest'

import { noteDraftFile } from '../drafts'
import { findAccessibleBasePath } from './accessiblePaths'
import { type ComposerAttachment, toComposerAttachment } from './attachment'
import { buildFilePartsForAttachments } from './fileParts'

const attach = (path: string, composerFileKind?: 'pasted-text') =>
  toComposerAttachment({
    path,
    name: 'stored',
    origin_name: path.split('/').at(-1)!,
    ext: '',
    size: 1,
    type: 'text',
    composerFileKind,
  })

let entries = 0
const createInternalEntry = vi.fn(({ path }: { path: string }) =>
  Promise.resolve({ id: `${(entries += 1)}:${path}` }),
)
const getPhysicalPath = ({ id }: { id: string }) =>
  Promise.resolve(id.startsWith('1') ? '/store/a b#1' : 'C:\\store\\2')
Object.assign(window.api, { file: { createInternalEntry, getPhysicalPath } })
const metadata = vi.fn(({ path }: { path: string }): unknown =>
  path.startsWith('/') ? { kind: 'file', mime: 'text/plain' } : { kind: 'directory' },
)
mainProcess.answer('file.get_metadata', metadata)

beforeEach(() => {
  entries = 0
  createInternalEntry.mockClear()
})

it('copies files into the store and names them in the order in which they were attached', async () => {
  const [a, b] = [attach('/tmp/a', 'pasted-text'), attach('/tmp/b')]
  const parts = await buildFilePartsForAttachments([a, b])
  const meta = (file: ComposerAttachment, id: string) => ({
    fileEntryId: id,
    fileTokenSourceId: file.fileTokenSourceId,
  })
  expect(parts).toEqual([
    {
      type: 'file',
      mediaType: 'text/plain',
      url: 'file:///store/a%20b%231',
      filename: 'a',
      providerMetadata: { zentri: { ...meta(a, '1:/tmp/a'), composerFileKind: 'pasted-text' } },
    },
    {
      type: 'file',
      mediaType: 'application/octet-stream',
      url: 'file:///C:/store/2',
      filename: 'b',
      providerMetadata: { zentri: meta(b, '2:/tmp/b') },
    },
  ])
})

it('copies nothing when one of them has no place, and says when a copy is gone', async () => {
  const pathless = { ...attach('/tmp/b'), path: '' as never }
  await expect(buildFilePartsForAttachments([attach('/tmp/a'), pathless])).rejects.toThrow(
    'Cannot send attachment "b": it has no file path',
  )
  expect(createInternalEntry).not.toHaveBeenCalled()
  metadata.mockReturnValueOnce(null)
  await expect(buildFilePartsForAttachments([attach('/tmp/a')])).rejects.toThrow(
    'Failed to read metadata for freshly created file entry 1:/tmp/a',
  )
})

it('names files in place that the reader reaches by itself, between those that are copied', async () => {
  mainProcess.answer('file.batch_get_metadata', ({ items }: { items: { key: string }[] }) =>
    Object.fromEntries(items.map(({ key }) => [key, { kind: 'file', mime: 'text/css' }])),
  )
  const files = ['/tmp/a', '/srv/a/./style.css', '/srv/ab'].map((path) => attach(path))
  const parts = await buildFilePartsForAttachments(files, ['relative', '/srv/a/'])
  expect(parts.map(({ url }) => url)).toEqual([
    'file:///store/a%20b%231',
    'file:///srv/a/style.css',
    'file:///C:/store/2',
  ])
  expect(createInternalEntry).toHaveBeenCalledTimes(2)
})

it('copies what was made for a draft also from a folder that the reader reaches', async () => {
  noteDraftFile('pasted')
  const [part] = await buildFilePartsForAttachments([attach('/home/me/files/pasted.png')], ['/home/me'])
  expect(part!.url).toBe('file:///store/a%20b%231')
})

it.each([
  ['/srv/a', '/srv/a'],
  ['/srv/a/b/../c', '/srv/a'],
  ['/srv/ab', null],
  ['/srv', null],
  ['c:\\Work\\x.txt', 'C:/work'],
])('finds the folder that holds %s', (file, base) => {
  expect(findAccessibleBasePath(file, ['/srv/a', 'c:\\work'])).toBe(base)
})
