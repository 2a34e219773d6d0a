import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { text } from 'node:stream/consumers'

import type { CreateInternalEntryInput, FileEntry } from '@shared/data/file'
import { AbsoluteFilePathSchema } from '@shared/data/file'
import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { createContentHasherDigest } from '../core/atomicFiles/contentHash'
import { CacheService } from '../data/CacheService'
import { DbService } from '../data/db/DbService'
import { fileEntryService } from '../data/file/FileEntryService'
import { PreferenceService } from '../data/PreferenceService'
import { JobManager } from '../services/jobs/JobManager'
import { PowerService } from '../services/power/PowerService'
import { SchedulerService } from '../services/scheduler/SchedulerService'
import { FileManager } from './FileManager'
import { fileHandlers } from './fileHandlers'
import { mayPagesLoad } from './pageAccess'
import { trashPath } from './pathFiles'
import { runEntryCleanup } from './store/entryCleanup'
import { DanglingCache } from './store/DanglingCache'
import { pickAbortReason, runFileSweep } from './store/orphanSweep'

const services = {
  DbService,
  CacheService,
  PreferenceService,
  SchedulerService,
  PowerService,
  JobManager,
  FileManager,
}
let app: TestApp<typeof services>
let files: FileManager
beforeEach(async () => {
  app = await testApp({ services })
  files = app.get('FileManager')
})
afterEach(() => app.stop())

const context = { senderId: null }
const put = (name: string, data: string | Uint8Array = name) => {
  const file = path.join(app.folder, name)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, data)
  return AbsoluteFilePathSchema.parse(file)
}
const keep = (data: string, more: Partial<CreateInternalEntryInput & { source: 'bytes' }> = {}) =>
  files.createInternalEntry({
    source: 'bytes',
    data: Buffer.from(data),
    name: 'note',
    ext: 'txt',
    cleanupPolicy: 'manual',
    ...more,
  })
const link = (file: string) =>
  files.ensureExternalEntry({ externalPath: AbsoluteFilePathSchema.parse(file), cleanupPolicy: 'manual' })
const storedNames = () => readdirSync(path.join(app.folder, 'userData/Data/Files'))

describe('a kept file', () => {
  it.each([
    ['Minutes 12.05 final', 'Minutes 12.05 final', null],
    ['Dr. Smith', 'Dr. Smith', null],
    ['.gitignore', '.gitignore', null],
    ['archive.tar.gz', 'archive.tar', 'gz'],
    ['a\\b.txt', 'a_b', 'txt'],
  ])('made of "%s" is called "%s" and has the extension %s', async (fileName, name, ext) => {
    const source = put(`from/${fileName}`, 'text')
    const entry = await files.createInternalEntry({ source: 'path', path: source, cleanupPolicy: 'manual' })
    expect(entry).toMatchObject({
      name,
      ext,
      size: 4,
      contentHash: createContentHasherDigest(Buffer.from('text')),
    })
    expect(storedNames()).toEqual([ext ? `${entry.id}.${ext}` : entry.id])
    expect((await files.read(entry.id)).content).toBe('text')
  })

  it('comes from pasted data, and leaves nothing when that is none', async () => {
    const image = `data:image/jpeg;base64,${Buffer.from('pixels').toString('base64')}`
    const entry = await files.createInternalEntry({ source: 'base64', data: image, cleanupPolicy: 'manual' })
    expect(entry).toMatchObject({ name: expect.stringMatching(/^Pasted \d{4}-\d\d-\d\d$/), ext: 'jpg' })
    await expect(
      files.createInternalEntry({ source: 'base64', data: 'data:image/png,raw', cleanupPolicy: 'manual' }),
    ).rejects.toThrow('is not in the expected `data:<mime>;base64,<payload>` form')
    vi.spyOn(fileEntryService, 'create').mockImplementationOnce(() => {
      throw new Error('disk full')
    })
    await expect(keep('lost')).rejects.toThrow('disk full')
    expect(storedNames()).toHaveLength(1)
  })

  it('takes the text of the first of two writers who both saw the same version', async () => {
    const { id } = await keep('old')
    const handle = { kind: 'entry', entryId: id } as const
    const read = { handle, options: { mode: 'full', encoding: 'text' } } as const
    const { version } = await fileHandlers['file.read'](read, context)
    const write = (data: string) =>
      fileHandlers['file.write_if_unchanged'](
        { handle, data: Buffer.from(data), expectedVersion: version },
        context,
      )
    const results = await Promise.allSettled([write('first writer'), write('second')])
    expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected'])
    expect((results[1] as PromiseRejectedResult).reason).toMatchObject({ code: 'FILE_STALE_VERSION' })
    expect((await files.read(id)).content).toBe('first writer')
    expect(files.getById(id)).toMatchObject({ size: 12, contentHash: expect.any(String) })
    expect(storedNames()).toHaveLength(1)
  })

  it('changes a part of a text, where it still is the one that the caller knows', async () => {
    const { id } = await keep('\uFEFFone 😀\r\ntwo')
    const handle = { kind: 'entry', entryId: id } as const
    const expectedVersion = await files.getVersion(id)
    const replace = (removed: string, added: string) =>
      fileHandlers['file.edit_if_unchanged'](
        { handle, edit: { at: 9, removed, added }, expectedVersion },
        context,
      )
    expect(await replace('three', 'four')).toBeNull()
    expect(await replace('two', 'new')).toEqual(await files.getVersion(id))
    expect((await files.read(id)).content).toBe('\uFEFFone 😀\r\nnew')
    await files.write(id, 'from elsewhere')
    await expect(replace('here', 'x')).resolves.toBeNull()
    await expect(replace('where', 'x')).rejects.toMatchObject({ code: 'FILE_STALE_VERSION' })
  })

  it('says so when its new bytes are in place, but not its record', async () => {
    const { id } = await keep('old')
    const handle = { kind: 'entry', entryId: id } as const
    vi.spyOn(fileEntryService, 'completeInternalContentCommit').mockReturnValueOnce(false)
    const expectedVersion = await files.getVersion(id)
    await expect(
      fileHandlers['file.write_if_unchanged'](
        { handle, data: Buffer.from('newer'), expectedVersion },
        context,
      ),
    ).rejects.toMatchObject({
      code: 'FILE_COMMITTED_METADATA_PENDING',
      data: { fileEntryId: id, version: { size: 5 } },
    })
    expect(files.getById(id)).toMatchObject({ size: 3, contentHash: null })

    await app.restart()
    await vi.waitFor(() =>
      expect(files.getById(id)).toMatchObject({
        size: 5,
        contentHash: createContentHasherDigest(Buffer.from('newer')),
      }),
    )
  })

  it('is written and read as a stream, one writer at a time', async () => {
    const { id } = await keep('old')
    const stream = await files.createWriteStream(id)
    const later = files.write(id, 'later')
    stream.end('streamed')
    await later
    expect(await text(files.createReadStream(id))).toBe('later')
    const broken = await files.createWriteStream(id)
    broken.write('half')
    broken.destroy()
    await files.write(id, 'whole')
    expect((await files.read(id)).content).toBe('whole')
    expect(storedNames()).toHaveLength(1)
  })

  it('has copies that bear its name, and short-lived ones for other programs', async () => {
    const { id } = await keep('text', { name: 'a/b'.replace('/', '_') })
    expect(await files.copy({ id })).toMatchObject({ name: 'a_b', ext: 'txt', size: 4 })
    expect(await files.copy({ id, newName: 'other' })).toMatchObject({ name: 'other' })
    // A pasted picture comes into its message like that.
    const stored = { source: 'path', path: files.getPhysicalPath(id), cleanupPolicy: 'manual' } as const
    expect(await files.createInternalEntry(stored)).toMatchObject({ name: 'a_b', ext: 'txt' })
    let copy = ''
    const read = (file: string) => readFileSync((copy = file), 'utf8')
    expect(await files.withTempCopy(id, read)).toBe('text')
    expect([path.basename(copy), existsSync(path.dirname(copy))]).toEqual(['a_b.txt', false])
  })
})

describe('a linked file', () => {
  it('has one entry, however it is linked', async () => {
    const file = put('home/My Report.pdf')
    const first = await link(file)
    expect([first.name, first.origin]).toEqual(['My Report', 'external'])
    expect(await link(path.join(file, '..', '.', 'My Report.pdf'))).toEqual(first)
    await expect(link(put('home/my report.pdf'))).rejects.toThrow('case-collision')
    await expect(link(path.join(app.folder, 'missing'))).rejects.toThrow('ENOENT')
    expect(fileEntryService.findMany()).toHaveLength(1)
  })

  it('is pinned when somebody wants to keep it, and never unpinned', async () => {
    const externalPath = put('home/a')
    const policies = ['delete_when_unreferenced', 'manual', 'delete_when_unreferenced'] as const
    const entries = []
    for (const cleanupPolicy of policies) {
      entries.push(await files.ensureExternalEntry({ externalPath, cleanupPolicy }))
    }
    expect(entries.map((entry) => entry.cleanupPolicy)).toEqual([
      'delete_when_unreferenced',
      'manual',
      'manual',
    ])
  })

  it('is renamed on the disk, over no other file', async () => {
    const { id } = await link(put('home/a.txt'))
    put('home/b.txt')
    await expect(files.rename(id, 'b')).rejects.toThrow('rename: target path already exists')
    await expect(files.rename(id, '../c')).rejects.toThrow()
    expect(await files.rename(id, 'c')).toMatchObject({ externalPath: path.join(app.folder, 'home/c.txt') })
    vi.spyOn(fileEntryService, 'setExternalPathAndName').mockImplementationOnce(() => {
      throw new Error('locked')
    })
    await expect(files.rename(id, 'd')).rejects.toThrow('locked')
    expect(readdirSync(path.join(app.folder, 'home')).filter((name) => name.endsWith('.txt'))).toEqual([
      'b.txt',
      'c.txt',
    ])
  })

  it('is known to be missing from the first that fails to read it', async () => {
    const file = put('home/a.txt')
    const { id } = await link(file)
    const kept = await keep('x')
    const states = () => files.batchGetDanglingStates({ ids: [id, kept.id, 'nobody'] })
    expect(await states()).toEqual({ [id]: 'present', [kept.id]: 'present', nobody: 'unknown' })
    await app.restart()
    files = app.get('FileManager')
    await import('node:fs/promises').then((fs) => fs.unlink(file))
    await expect(files.read(id)).rejects.toThrow('ENOENT')
    expect(await states()).toMatchObject({ [id]: 'missing' })
  })

  it('stays on the disk when it leaves the list', async () => {
    const file = put('home/a.txt')
    const { id } = await link(file)
    expect(files.trash([id]).failed).toHaveLength(1)
    expect(await files.batchPermanentDelete([id, 'nobody'])).toEqual({
      succeeded: [id],
      failed: [{ id: 'nobody', error: expect.any(String) }],
    })
    expect([existsSync(file), fileEntryService.findById(id)]).toEqual([true, null])
  })
})

it('gives back from the trash, and empties it for good', async () => {
  const [a, b] = [await keep('a'), await keep('b')]
  files.trash([a.id, b.id])
  files.restore([a.id])
  expect(await files.emptyTrash()).toEqual({ succeeded: [b.id], failed: [] })
  expect((await files.read(a.id)).content).toBe('a')
  expect(() => files.getById(b.id)).toThrow()
  expect(storedNames()).toEqual([`${a.id}.txt`])
})

it('leaves a note its pictures when they are deleted for good, and takes them once no note shows them', async () => {
  const [shown, other] = [await keep('a', { ext: 'png' }), await keep('b', { ext: 'png' })]
  const note = put('userData/Data/Notes/Day.md', `![Beach](${files.getUrl(shown.id)})`)
  files.trash([shown.id, other.id])
  expect((await files.emptyTrash()).succeeded).toEqual([shown.id, other.id])
  expect(storedNames()).toEqual([`${shown.id}.png`])
  writeFileSync(note, 'no picture')
  await runFileSweep({ minimumAgeMs: 0 })
  expect(storedNames()).toEqual([])
})

describe('clearing up', () => {
  const UNUSED = { cleanupPolicy: 'delete_when_unreferenced' } as const
  const sweepNow = () => runFileSweep({ minimumAgeMs: 0 })

  it('deletes what nothing uses, and leaves what somebody has pinned meanwhile', async () => {
    const [gone, pinned] = [await keep('a', UNUSED), await keep('b', UNUSED)]
    const search = vi.spyOn(fileEntryService, 'findCleanupCandidates')
    search.mockImplementationOnce(() => {
      const found: FileEntry[] = [gone, pinned]
      fileEntryService.update(pinned.id, { cleanupPolicy: 'manual' })
      return found
    })
    expect(await runEntryCleanup(new DanglingCache())).toMatchObject({ deleted: 1, gonePinned: 1 })
    expect(storedNames()).toEqual([`${pinned.id}.txt`])
  })

  it('removes bytes without an entry, but nothing new, foreign or trashed', async () => {
    const orphan = '01900000-0000-7000-8000-000000000000.txt'
    const kept = [await keep('a'), await keep('b')]
    files.trash([kept[0]!.id])
    put(`userData/Data/Files/${orphan}`, 'bytes')
    put('userData/Data/Files/custom-minapps.json')
    expect(await runFileSweep()).toMatchObject({ outcome: 'completed', plannedDeleteCount: 0 })
    expect(await runFileSweep({ isDryRun: true, minimumAgeMs: 0 })).toMatchObject({
      plannedDeleteBytes: 5,
      actualDeleteCount: 0,
    })
    expect(await sweepNow()).toMatchObject({ outcome: 'completed', actualDeleteCount: 1 })
    expect(storedNames().toSorted()).toEqual(
      [...kept.map(({ id }) => `${id}.txt`), 'custom-minapps.json'].toSorted(),
    )
  })

  it('leaves the pictures of notes, also when a restored database has never heard of them', async () => {
    const [shown, other] = [0, 1].map((last) => `01900000-0000-7000-8000-00000000000${last}.png`)
    for (const name of [shown, other]) put(`userData/Data/Files/${name}`)
    put('userData/Data/Notes/Trip/Day.md', `![Beach](file:///old%20place/Files/${shown})`)
    await sweepNow()
    expect(storedNames()).toEqual([shown])
  })

  it('touches nothing while a backup waits to be restored', async () => {
    put('userData/Data/restore-journal.json', '{"state":"staged"}')
    put('userData/Data/Files/01900000-0000-7000-8000-000000000000')
    expect(await sweepNow()).toMatchObject({ outcome: 'aborted', abortReason: 'pending-restore' })
    expect(await files.runSweep()).toMatchObject({
      outcome: 'aborted',
      abortReason: 'pending-restore',
      entryCleanup: { outcome: 'skipped' },
    })
    expect(storedNames()).toHaveLength(1)
  })

  it.each([
    [19, 1, 20, 1, undefined],
    [60, 1, 100, 1000, 'count-fraction'],
    [20, 600, 100, 1000, 'byte-fraction'],
    [40, 400, 100, 1000, undefined],
  ])(
    'of %i files with %i bytes, of %i with %i: refused by %s',
    (count, bytes, files, bytesOnDisk, reason) => {
      const report = { plannedDeleteCount: count, plannedDeleteBytes: bytes, filesOnDisk: files, bytesOnDisk }
      expect(pickAbortReason(report)).toBe(reason)
    },
  )
})

it('keeps pages away from its own folder and from what the program keeps to itself', async () => {
  const { id } = await keep('a')
  const stored = files.getPhysicalPath(id)
  const picture = put('home/a.png')
  symlinkSync(path.dirname(stored), path.join(app.folder, 'home/link'))
  const data = Buffer.from('x')
  for (const target of [stored, path.join(app.folder, 'home/link', path.basename(stored))]) {
    const handle = { kind: 'path', path: AbsoluteFilePathSchema.parse(target) } as const
    await expect(
      fileHandlers['file.write_if_unchanged'](
        { handle, data, expectedVersion: await files.getVersion(id) },
        context,
      ),
    ).rejects.toThrow('Raw path mutation overlaps FileManager-owned storage')
  }
  const keys = put('userData/Data/secret-keys.json')
  symlinkSync(keys, path.join(app.folder, 'home/keys'))
  for (const target of [keys, AbsoluteFilePathSchema.parse(path.join(app.folder, 'home/keys'))]) {
    const handle = { kind: 'path', path: target } as const
    const attempts = [
      fileHandlers['file.read']({ handle, options: { mode: 'full', encoding: 'text' } }, context),
      fileHandlers['file.batch_create_internal_entries'](
        { items: [{ source: 'path', path: target, cleanupPolicy: 'manual' }] },
        context,
      ),
      trashPath(target),
    ]
    for (const outcome of await Promise.allSettled(attempts)) {
      expect(outcome).toMatchObject({ reason: { message: expect.stringContaining('to itself') } })
    }
  }
  const url = 'http://localhost:1/file' as never
  await expect(files.createInternalEntry({ source: 'url', url, cleanupPolicy: 'manual' })).rejects.toThrow(
    'local or private',
  )
  // Some browsers keep their profile elsewhere.
  const cookies = put('elsewhere/Cookies')
  symlinkSync(path.dirname(cookies), path.join(app.folder, 'userData/Browser'))
  const [plan, output, transcript] = [
    'plans/a.md',
    'projects/a/b/tool-results/c.txt',
    'projects/a.jsonl',
  ].map((name) => put(`userData/Data/Claude/${name}`))
  const drawing = put('home/endless.svg')
  writeFileSync(drawing, '<!DOCTYPE svg [<!ENTITY a "#a">]><svg><g id="a"><use href="&a;"/></g></svg>')
  const targets = [picture, stored, plan!, output!, transcript!, keys, cookies, '/missing', drawing]
  const answers = await Promise.all(targets.map(mayPagesLoad))
  expect(answers).toEqual([true, true, true, true, false, false, false, false, false])
})
