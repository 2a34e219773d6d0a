import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

import { describe, expect, it, vi } from 'vitest'

import { JOB_ERROR_CODES } from '@shared/data/job'
import { getKnowledgeNoteText, type KnowledgeAddItemInput } from '@shared/data/knowledge'
import { testKnowledge } from '@tests/support/testKnowledge'

import { application } from '../core/application'
import { knowledgeBaseService } from '../data/knowledge/KnowledgeBaseService'
import { knowledgeItemService } from '../data/knowledge/KnowledgeItemService'
import { moveTo, renameTo } from '../files/personalFiles'
import { getKnowledgeBaseDirectory, getKnowledgeRoot, getKnowledgeWorkPath } from './files/layout'
import { indexDocumentsJobHandler } from './jobs/indexDocuments'

type Knowledge = Awaited<ReturnType<typeof testKnowledge>>

const fileOf = (source: string): KnowledgeAddItemInput => ({
  type: 'file',
  data: { source, path: source as never },
})
const folderOf = (source: string): KnowledgeAddItemInput => ({
  type: 'directory',
  data: { source: source as never },
})
const noteOf = (content: string): KnowledgeAddItemInput => ({ type: 'note', data: { source: 'me', content } })

const outcomes = async ({ settle }: Knowledge) => (await settle()).map(({ error, status }) => error ?? status)

it('finds what was added, each kind by its words', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, write, find, settle } = knowledge
  write('Docs/deep/水果.md', '苹果是一种红色的水果，味道很甜。')
  write('Docs/deep/picture.png', 'not a word')
  write('Docs/.hidden/secret.txt', 'The hidden boiler')
  await service.addItems(base.id, [
    fileOf(write('notes.txt', 'The boiler is behind the blue door.')),
    noteOf('Remember the purple umbrella.'),
    folderOf(path.dirname(path.dirname(write('Docs/deep/plan.html', '<h1>Plan</h1><p>Paint the fence</p>')))),
  ])
  expect(await outcomes(knowledge)).toEqual(Array(6).fill('completed'))
  expect(await find('where is the boiler?')).toEqual(['notes.txt'])
  expect(await find('umbrella')).toEqual(['Remember the purple umbrella.md'])
  expect(await find('fences')).toEqual(['Docs/deep/plan.html'])
  expect(await find('水果')).toEqual(['Docs/deep/水果.md'])

  const note = (await settle()).find(({ type }) => type === 'note')!
  const {
    items: [piece],
    total,
  } = await service.listItemChunks(note.id, { offset: 0, limit: 5 })
  expect([piece?.content, total]).toEqual(['Remember the purple umbrella.', 1])
  const read = await service.readConcept(base.id, 'notes.txt', { charStart: 4, charEnd: 10 })
  expect(read).toMatchObject({ content: 'boiler', totalChars: 35, truncated: true })
})

it('lists the files of a folder by name and others as they were given, and says of a cited one when it is gone', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, write, settle } = knowledge
  const names = ['Anna.txt', 'bread.txt', 'page 2.txt', 'page 10.txt', 'Zoo.txt']
  const files = names.toReversed().map((name) => write(`Docs/${name}`, `${name} has words`))
  await service.addItems(base.id, [folderOf(path.dirname(files[0]!))])
  const folder = (await settle()).find(({ type }) => type === 'directory')!
  await service.addItems(base.id, files.map(fileOf))
  const list = (groupId: string | null) =>
    knowledgeItemService
      .list(base.id, { groupId, limit: 10 })
      .items.map(({ data }) => path.basename(data.source))
  expect(list(folder.id)).toEqual(names)
  expect(list(null)).toEqual(['Docs', ...names.toReversed()])

  expect(await service.getConceptFilePath(base.id, 'Docs/Zoo.txt')).toContain('Zoo.txt')
  await service.deleteBase(base.id)
  await expect(service.getConceptFilePath(base.id, 'Docs/Zoo.txt')).rejects.toThrow('was deleted')
})

it('reads a web page once, and keeps it as a file of the base', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, server, settle, find } = knowledge
  const capabilities = { fetchUrls: { apiHost: `${server.url}/reader` } }
  const preferences = application.get('PreferenceService')
  await preferences.set('chat.web_search.provider_overrides', { jina: { capabilities } })
  const page = { title: 'Boilers: a guide', content: 'Sweep the chimney in October.' }
  server.serve(`${new URL(server.url).pathname}/reader/`.replace('//', '/'), page)
  const urlOf = (url: string): KnowledgeAddItemInput => ({ type: 'url', data: { source: url, url } })
  await service.addItems(base.id, [urlOf('https://example.org/boilers?a=ä'), urlOf('http://192.168.0.1/')])
  await vi.waitFor(() => expect(server.requests).toHaveLength(1))
  await vi.waitFor(async () => expect(await find('chimney')).toEqual(['Boilers_ a guide.md']))
  const [item] = (await settle()).filter(({ status }) => status === 'completed')
  await knowledge.service.reindexItems(base.id, [item!.id])
  await vi.waitFor(async () => expect(await find('chimney')).toHaveLength(1))
  expect(server.requests).toHaveLength(1)
  expect(readFileSync(await service.getFilePath(item!.id), 'utf8')).toMatch(
    /^---\ntype: "URL"\ntitle: "Boilers: a guide"\nresource: "https:[^]*---\nSweep the chimney in October\.$/,
  )
})

it('reads a file that was changed when it is indexed anew, and keeps the text of one that is gone', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, write, settle, find } = knowledge
  const file = write('letter.txt', 'The roof leaks.')
  await service.addItems(base.id, [fileOf(file)])
  const [item] = await settle()
  write('letter.txt', 'The roof is mended.')
  await service.reindexItems(base.id, [item!.id])
  await vi.waitFor(async () => expect(await find('mended')).toEqual(['letter.txt']))
  expect(await find('leaks')).toEqual([])

  rmSync(file)
  await service.reindexItems(base.id, [item!.id])
  expect(await outcomes(knowledge)).toEqual(['completed'])
  expect(await find('mended')).toEqual(['letter.txt'])
})

it('reads a note that was changed when it is indexed anew, and keeps the text of one that is gone', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, write, settle, find } = knowledge
  const source = write('House.md', '# Roof\nIt leaks.')
  const data = { source, content: getKnowledgeNoteText(source, '# Roof\nIt leaks.') }
  await service.addItems(base.id, [{ type: 'note', data }])
  const [item] = await settle()
  write('House.md', '# Attic\nIt is mended.')
  await service.reindexItems(base.id, [item!.id])
  await vi.waitFor(async () => expect(await find('mended')).toEqual(['House.md']))
  expect(await find('leaks')).toEqual([])
  expect(knowledgeItemService.getById(item!.id).data).toMatchObject({
    content: 'House\n\n# Attic\nIt is mended.',
  })

  rmSync(source)
  await service.reindexItems(base.id, [item!.id])
  expect(await outcomes(knowledge)).toEqual(['completed'])
  expect(await find('mended')).toEqual(['House.md'])
})

it('reads a note in the folder of the application from where that is now', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, settle, find } = knowledge
  const notes = application.getPath('feature.notes.data')
  mkdirSync(notes, { recursive: true })
  writeFileSync(path.join(notes, 'House.md'), 'It is mended.')
  const data = { source: 'C:\\Users\\ada\\Data\\Notes\\House.md', content: 'It leaks.' }
  await service.addItems(base.id, [{ type: 'note', data }])
  const [item] = await settle()
  await service.reindexItems(base.id, [item!.id])
  await vi.waitFor(async () => expect(await find('mended')).toHaveLength(1))
})

it('reads a note from where it lies after it was renamed and its folder moved', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, write, settle, find } = knowledge
  const source = write('Notes/House.md', 'The roof leaks.')
  await service.addItems(base.id, [{ type: 'note', data: { source, content: 'The roof leaks.' } }])
  const [item] = await settle()
  await renameTo(source, 'Home', 'file')
  const folder = path.dirname(source)
  await moveTo(folder, path.join(path.dirname(folder), 'Mine/Old'), 'directory')
  write('Mine/Old/Home.md', 'The roof is mended.')
  await service.reindexItems(base.id, [item!.id])
  await vi.waitFor(async () => expect(await find('mended')).toHaveLength(1))
})

describe('a file without text', () => {
  it.each([
    ['empty.txt', '', 'empty.txt: No text found.'],
    ['scan.pdf', '%PDF-1.4 nothing', 'scan.pdf: The document is damaged'],
    [
      'slides.ppt',
      Buffer.from('d0cf11e0a1b11ae1', 'hex'),
      'slides.ppt: Documents of this kind cannot be read',
    ],
  ])('%s fails and says why, while others go on', async (name, content, reason) => {
    await using knowledge = await testKnowledge()
    const { service, base, write, find } = knowledge
    await service.addItems(base.id, [fileOf(write(name, content)), noteOf('An umbrella')])
    expect((await outcomes(knowledge)).sort()).toEqual(['completed', expect.stringContaining(reason)])
    expect(await find('umbrella')).toHaveLength(1)
  })

  it('is no failure of the folder in which it lies, if there is nothing to be read', async () => {
    await using knowledge = await testKnowledge({ embeds: true })
    const { service, base, write, find } = knowledge
    write('docs/empty.txt', '\n')
    await service.addItems(base.id, [folderOf(path.dirname(write('docs/a.txt', 'An umbrella')))])
    expect(await outcomes(knowledge)).toEqual(Array(3).fill('completed'))
    expect(await find('umbrella')).toEqual(['docs/a.txt'])
  })
})

describe('a name that the base holds already', () => {
  const kinds: [string, (knowledge: Knowledge, text: string) => KnowledgeAddItemInput][] = [
    ['file', ({ write }, text) => fileOf(write(`${text}/report.txt`, `${text} words`))],
    ['note', (_knowledge, text) => noteOf(`Report\n${text} words`)],
    ['directory', ({ write }, text) => folderOf(path.dirname(write(`${text}/docs/a.txt`, `${text} words`)))],
    [
      'url',
      ({ write }, text) => ({
        type: 'url',
        data: {
          source: 'web',
          url: 'https://example.org/',
          snapshotPath: write(`${text}/page.md`, `${text} words`),
        },
      }),
    ],
  ]
  it.each(kinds)('of a %s is one conflict; both are kept, or the old one makes room', async (_kind, make) => {
    await using knowledge = await testKnowledge()
    const { service, base, settle, find } = knowledge
    await service.addItems(base.id, [make(knowledge, 'old')])
    await settle()
    const again = make(knowledge, 'new')
    expect(await service.addItems(base.id, [again])).toMatchObject({ status: 'conflicts', conflicts: [{}] })
    expect(await find('new')).toEqual([])
    await service.addItems(base.id, [again], 'rename')
    await settle()
    expect([await find('old'), await find('new')]).toMatchObject([{ length: 1 }, { length: 1 }])
    await service.addItems(base.id, [make(knowledge, 'fresh')], 'replace')
    await settle()
    expect(await find('fresh')).toHaveLength(1)
    expect(await find('old')).toEqual([])
  })

  it('keeps the old one when the new one can not be read', async () => {
    await using knowledge = await testKnowledge()
    const { service, base, write, settle, find } = knowledge
    const file = write('report.txt', 'old words')
    await service.addItems(base.id, [fileOf(file)])
    await settle()
    rmSync(file)
    await expect(service.addItems(base.id, [fileOf(file)], 'replace')).rejects.toThrow('ENOENT')
    await expect(service.addItems(base.id, [fileOf(write('a.exe', 'x'))], 'replace')).rejects.toThrow('a.exe')
    expect(await find('old')).toEqual(['report.txt'])
  })
})

it('deletes the file of a document, and no other one that is called like its text', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, write, settle } = knowledge
  await service.addItems(base.id, [
    fileOf(write('plan.docx', 'The plan')),
    fileOf(write('plan.docx.md', 'The notes')),
    fileOf(write('list.docx', 'The list')),
    fileOf(write('list.docx.md', 'More notes')),
  ])
  const [plan, notes, , moreNotes] = await settle()
  const paths = await Promise.all([plan, notes, moreNotes].map((item) => service.getFilePath(item!.id)))
  // From now on the text of the list would lie where its notes are.
  knowledgeBaseService.update(base.id, { fileProcessorId: 'mistral' })
  await service.deleteItems(base.id, [plan!.id, moreNotes!.id])
  await vi.waitFor(() => expect(knowledgeItemService.getDeletingRootGroups()).toEqual([]))
  expect(paths.map((file) => existsSync(file))).toEqual([false, true, false])
})

it('deletes all of what is deleted twice at the same time', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, write, settle } = knowledge
  await service.addItems(base.id, [fileOf(write('plan.txt', 'A plan')), noteOf('A note')])
  const ids = (await settle()).map(({ id }) => id)
  await Promise.all([service.deleteItems(base.id, [ids[0]!]), service.deleteItems(base.id, ids)])
  await vi.waitFor(() => expect(knowledgeItemService.getDeletingRootGroups()).toEqual([]))
})

it('begins a damaged index anew, and says what has to be read again', async () => {
  await using knowledge = await testKnowledge()
  const { base, write, settle, restart, find } = knowledge
  await knowledge.service.addItems(base.id, [
    fileOf(write('plan.txt', 'The boiler')),
    fileOf(write('other.txt', 'The door')),
  ])
  await settle()
  await restart(async () =>
    writeFileSync(path.join(getKnowledgeBaseDirectory(base.id), 'index.sqlite'), 'x'.repeat(9000)),
  )
  expect(await find('boiler')).toEqual([])
  const [plan, other] = await settle()
  expect([plan, other]).toMatchObject([{ status: 'failed' }, { status: 'failed' }])
  await knowledge.service.deleteItems(base.id, [other!.id])
  await knowledge.service.reindexItems(base.id, [plan!.id])
  expect(await outcomes(knowledge)).toEqual(['completed'])
  expect(await find('boiler')).toEqual(['plan.txt'])
  await vi.waitFor(() => expect(knowledgeItemService.getDeletingRootGroups()).toEqual([]))
})

describe('a folder', () => {
  it('that is deleted and added again at once stands there in the end', async () => {
    await using knowledge = await testKnowledge()
    const { service, base, write, settle } = knowledge
    const folder = path.dirname(write('docs/a.txt', 'Some words'))
    await service.addItems(base.id, [folderOf(folder)])
    const [item] = (await settle()).filter(({ type }) => type === 'directory')
    await service.deleteItems(base.id, [item!.id])
    await service.addItems(base.id, [folderOf(folder)])
    expect(await outcomes(knowledge)).toEqual(['completed', 'completed'])
    await vi.waitFor(() => expect(knowledgeItemService.getDeletingRootGroups()).toEqual([]))
    const [found] = await service.search(base.id, 'words')
    expect(existsSync(await service.getFilePath(found!.metadata.itemId))).toBe(true)
  })

  it('keeps what is indexed while its drive is away, and pays for no text twice', async () => {
    await using knowledge = await testKnowledge({ embeds: true })
    const { service, base, write, settle, find, embedded } = knowledge
    const folder = path.dirname(write('docs/a.txt', 'First words'))
    await service.addItems(base.id, [folderOf(folder)])
    const root = (await settle()).find(({ type }) => type === 'directory')!
    const reindex = async () => {
      await service.reindexItems(base.id, [root.id])
      await vi.waitFor(() => expect(knowledgeItemService.getById(root.id).status).toMatch(/completed|failed/))
      return knowledgeItemService.getById(root.id)
    }

    renameSync(folder, `${folder}-away`)
    mkdirSync(folder)
    expect(await reindex()).toMatchObject({
      status: 'failed',
      error: expect.stringContaining('No files found'),
    })
    expect(await find('first')).toEqual(['docs/a.txt'])

    rmSync(folder, { recursive: true })
    renameSync(`${folder}-away`, folder)
    write('docs/b.txt', 'Second words')
    expect(await reindex()).toMatchObject({ status: 'completed' })
    expect(await find('second')).toContain('docs/b.txt')
    expect(
      embedded()
        .filter((text) => text.endsWith('words'))
        .sort(),
    ).toEqual(['First words', 'Second words'])
  })
})

describe('a new base made of another', () => {
  it('has its folders too, also those that are not on this computer', async () => {
    await using knowledge = await testKnowledge()
    const { service, base, embedding, write, settle, find } = knowledge
    write('docs/a.txt', 'First fox')
    const folder = path.dirname(path.dirname(write('docs/deep/b.txt', 'Second fox')))
    await service.addItems(base.id, [folderOf(folder)])
    await settle()
    rmSync(folder, { recursive: true })
    const restored = await service.restoreBase({ sourceBaseId: base.id, ...embedding })
    expect(restored.skippedMissingSourceCount).toBe(0)
    const items = await settle(restored.base.id)
    expect(items.map(({ status }) => status)).toEqual(Array(4).fill('completed'))
    const found = await find('fox', restored.base.id)
    expect(found.sort()).toEqual(['docs/a.txt', 'docs/deep/b.txt'])
    await service.deleteBase(base.id)
    const [hit] = await service.search(restored.base.id, 'second')
    expect(readFileSync(await service.getFilePath(hit!.metadata.itemId), 'utf8')).toBe('Second fox')
  })
})

describe('with an embedding model', () => {
  it('says what was interrupted, and completes it without paying twice', async () => {
    await using knowledge = await testKnowledge({ embeds: true, chunkSize: 20, chunkOverlap: 0 })
    const { base, write, settle, server, embedded, restart, find } = knowledge
    const lines = Array.from(
      { length: 1000 },
      (_, at) => `Line number ${at} has some words of its own in it.\n\n`,
    )
    await knowledge.service.addItems(base.id, [fileOf(write('long.txt', lines.join('')))])
    await vi.waitFor(() => expect(embedded().length).toBeGreaterThan(0))
    const copies = getKnowledgeWorkPath(base.id, 'adding-1')
    mkdirSync(copies, { recursive: true })
    await restart()
    await vi.waitFor(() => expect(existsSync(copies)).toBe(false))
    const [item] = await settle()
    expect(item).toMatchObject({ status: 'failed', error: expect.stringContaining('interrupted') })
    const paid = server.requests.length
    // The run that was cut off is settled some seconds after the start, whatever has become of the item by then.
    const [cutOff] = application.get('JobManager').list({ type: 'knowledge.index-documents' })
    const error = { code: JOB_ERROR_CODES.INTERRUPTED, message: 'Interrupted', retryable: false }
    const settleLate = () =>
      indexDocumentsJobHandler.onSettled!({ ...cutOff!, jobId: cutOff!.id, status: 'failed', error })
    await knowledge.service.reindexItems(base.id, [item!.id])
    await settleLate()
    expect(await outcomes(knowledge)).toEqual(['completed'])
    expect(server.requests.length).toBeGreaterThan(paid)
    await settleLate()
    expect(await outcomes(knowledge)).toEqual(['completed'])
    // The batch that was under way may have been lost with its answer.
    expect(embedded().length - new Set(embedded()).size).toBeLessThanOrEqual(32)
    expect(await find('number 77')).toEqual(expect.arrayContaining(['long.txt']))
  })

  it('goes on finding words while the model is away', async () => {
    await using knowledge = await testKnowledge({ embeds: true })
    const { service, base, settle, server, find } = knowledge
    await service.addItems(base.id, [noteOf('The purple umbrella')])
    await settle()
    server.serve(server.requests.at(-1)!.path, { error: { message: 'Unknown API key' } }, 401)
    expect(await find('umbrella')).toHaveLength(1)
  })

  it('goes on answering when the service of its new model refuses', async () => {
    await using knowledge = await testKnowledge()
    const { service, base, embedding, settle, server, find } = knowledge
    await service.addItems(base.id, [noteOf('The purple umbrella')])
    await settle()
    server.serve('/v1/embeddings', { error: { message: 'No credit' } }, 401)
    await service.enableEmbeddingModel(base.id, embedding)
    expect(await find('umbrella')).toHaveLength(1)
    expect(await outcomes(knowledge)).toEqual([expect.stringContaining('No credit')])
    expect(await find('umbrella')).toHaveLength(1)
  })

  it('is given to a base that has none, or to a new base made of it', async () => {
    await using knowledge = await testKnowledge()
    const { service, base, embedding, write, settle, find, embedded } = knowledge
    await service.addItems(
      base.id,
      [fileOf(write('a/x.txt', 'One fox')), fileOf(write('b/x.txt', 'Two foxes'))],
      'rename',
    )
    await settle()
    const restored = await service.restoreBase({ sourceBaseId: base.id, ...embedding })
    expect(restored).toMatchObject({ base: { name: 'Mine' }, skippedMissingSourceCount: 0 })
    await settle(restored.base.id)
    expect((await find('fox', restored.base.id)).sort()).toEqual(['x.txt', 'x_1.txt'])
    expect(embedded()).toHaveLength(3)

    await service.enableEmbeddingModel(base.id, embedding)
    expect(await outcomes(knowledge)).toEqual(['completed', 'completed'])
    expect((await find('fox')).sort()).toEqual(['x.txt', 'x_1.txt'])
  })
})

it('tells whose directories belong to nobody, and removes no others', async () => {
  await using knowledge = await testKnowledge()
  const { service, base } = knowledge
  const orphan = crypto.randomUUID()
  for (const name of [orphan, crypto.randomUUID(), 'old-base']) mkdirSync(path.join(getKnowledgeRoot(), name))
  const long = new Date(Date.now() - 24 * 60 * 60_000)
  utimesSync(getKnowledgeBaseDirectory(orphan), long, long)
  const { artifacts, complete } = await service.inspectOrphanBaseArtifacts()
  expect([artifacts.map(({ baseId }) => baseId), complete]).toEqual([[orphan], true])

  await expect(service.removeOrphanBaseArtifacts('..')).rejects.toThrow('Not the id')
  await expect(service.deleteBase('..')).rejects.toThrow('not found')
  expect(await service.removeOrphanBaseArtifacts(base.id)).toBe(false)
  expect(await service.removeOrphanBaseArtifacts(orphan)).toBe(true)
  await service.deleteBase(base.id)
  expect(readdirSync(getKnowledgeRoot())).toEqual(expect.not.arrayContaining([base.id, orphan]))
})
