import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { describe, expect, it, onTestFinished } from 'vitest'

import { createFilePathHandle } from '@shared/data/file'
import { PRESETS_FILE_PROCESSORS } from '@shared/data/fileProcessing'
import type { FileProcessorFeature, FileProcessorId } from '@shared/data/preference'
import { startDocumentServices } from '@tests/support/documentServices'
import { zip } from '@tests/support/zip'
import { testApp } from '@tests/support/testApp'

import { application } from '../../core/application'
import { CacheService } from '../../data/CacheService'
import { DbService } from '../../data/db/DbService'
import { PreferenceService } from '../../data/PreferenceService'
import { JobManager } from '../../services/jobs/JobManager'
import { SchedulerService } from '../../services/scheduler/SchedulerService'
import { jobService } from '../../data/job/JobService'
import { readMarkdownFromZipFile } from './artifacts'
import { FileProcessingService } from './FileProcessingService'
import { remotePollJobHandler } from './processingJobs'
import type { FileProcessingJobInput } from './types'

const TEXT = '# Found\n\n<table><tr><td>Tea</td><td>$1.20</td></tr></table>\n\nThe scanned words.'

async function testProcessing() {
  const services = {
    DbService,
    CacheService,
    PreferenceService,
    SchedulerService,
    JobManager,
    FileProcessingService,
  }
  const app = await testApp({ services })
  onTestFinished(() => app.stop())
  const server = await startDocumentServices(TEXT)
  onTestFinished(() => server.stop())
  const service = { apiHost: server.url, modelId: 'model' }
  const configure = (apiKeys: string[], apiHost = server.url) =>
    application.get('PreferenceService').set(
      'feature.file_processing.overrides',
      Object.fromEntries(
        Object.keys(PRESETS_FILE_PROCESSORS).map((id) => [
          id,
          {
            apiKeys,
            capabilities: {
              document_to_markdown: { ...service, apiHost },
              image_to_text: { ...service, apiHost },
            },
          },
        ]),
      ),
    )
  await configure(['', ' key-1 '])
  const write = (name: string) => {
    const file = path.join(app.folder, name)
    writeFileSync(file, 'scan')
    return file
  }
  const input = (processorId: FileProcessorId, feature: FileProcessorFeature = 'document_to_markdown') => ({
    feature,
    processorId,
    file: createFilePathHandle(write(feature === 'image_to_text' ? 'scan.png' : 'scan.pdf')),
    output: { kind: 'path' as const, path: path.join(app.folder, 'scan.md') },
    context: { dataId: 'item-1' },
  })
  return { ...app, server, configure, input, service: app.get('FileProcessingService') }
}

describe('a document service', () => {
  it.each<[FileProcessorId, string | undefined]>([
    ['doc2x', 'PUT /upload'],
    ['mineru', 'PUT /upload'],
    ['open-mineru', 'PUT /upload'],
    ['mistral', 'POST /v1/files'],
    ['paddleocr', 'POST /api/v2/ocr/jobs'],
  ])('%s gives the Markdown of a scan', async (processorId, upload) => {
    const { service, server, input } = await testProcessing()
    const order = input(processorId)
    const { id } = await service.startJob(order)
    await expect
      .poll(() => jobService.getById(id))
      .toMatchObject({
        status: 'completed',
        output: { artifact: { kind: 'file', format: 'markdown', path: order.output.path } },
      })
    expect(readFileSync(order.output.path, 'utf8')).toBe(TEXT)
    const uploads = server.requests.filter(({ line }) => line === upload)
    expect(uploads.map(({ body }) => body.includes('scan'))).toEqual([true])
    const keys = server.requests.flatMap(({ key }) => key?.toLowerCase() ?? [])
    expect(new Set(keys)).toEqual(new Set(['bearer key-1']))
    expect(JSON.stringify(jobService.getById(id))).not.toContain('key-1')
  })

  it('that is an older MinerU gives the Markdown as well, and one that is none is named', async () => {
    const { service, server, configure, input } = await testProcessing()
    server.state.isOldMineru = true
    const order = input('open-mineru')
    const { id } = await service.startJob(order)
    await expect.poll(() => jobService.getById(id)?.status).toBe('completed')
    expect(readFileSync(order.output.path, 'utf8')).toBe(TEXT)
    await configure([], `${server.url}/elsewhere`)
    const { id: lost } = await service.startJob(order)
    await expect.poll(() => jobService.getById(lost)?.error?.message).toContain('There is no MinerU at')
  })

  it('that works on for a person who has gone is told so', async () => {
    const { service, server, input } = await testProcessing()
    server.state.isBusy = true
    const { id } = await service.startJob(input('open-mineru'))
    const asked = () => server.requests.map(({ line }) => line)
    await expect.poll(asked).toContain('GET /v1/tasks/t1')
    await application.get('JobManager').cancel(id)
    await expect.poll(asked).toContain('POST /v1/tasks/t1/cancel')
  })

  it.each<FileProcessorId>(['mistral', 'paddleocr'])('%s reads a picture', async (processorId) => {
    const { service, input } = await testProcessing()
    const { id } = await service.startJob(input(processorId, 'image_to_text'))
    await expect
      .poll(() => jobService.getById(id)?.output)
      .toEqual({
        artifact: { kind: 'text', format: 'plain', text: TEXT },
      })
  })

  it('is asked about earlier work after a restart, with its own key and no other', async () => {
    const { server, configure, input } = await testProcessing()
    const resume = (apiHost: string) =>
      remotePollJobHandler.execute({
        jobId: 'job',
        input: input('mineru') as FileProcessingJobInput,
        metadata: { remoteState: { providerTaskId: 'm1', apiHost } },
        signal: new AbortController().signal,
        reportProgress: () => {},
        patchMetadata: async () => {},
      } as never)
    await resume(server.url)
    expect(server.requests.map(({ line }) => line)).toEqual([
      'GET /api/v4/extract-results/batch/m1',
      'GET /result.zip',
    ])
    server.requests.length = 0
    await configure(['key-of-the-new-host'], 'http://127.0.0.1:9')
    await expect(resume(server.url)).rejects.toThrow('was changed')
    expect(server.requests).toEqual([])
  })
})

it.each([
  ['english', 'The boiler is behind the blue door.'],
  ['chinese', '合同期限为三年'],
])('reads a picture in %s without any service', async (name, text) => {
  const { service } = await testProcessing()
  await application
    .get('PreferenceService')
    .set('feature.file_processing.default_image_to_text_processor', 'tesseract')
  const file = path.join(import.meta.dirname, `fixtures/${name}.png`)
  expect(await service.ocrImage(createFilePathHandle(file))).toBe(text)
})

it('gives up on a picture whose language can not be had, and reads the next one', async () => {
  const { service } = await testProcessing()
  const preferences = application.get('PreferenceService')
  await preferences.set('feature.file_processing.default_image_to_text_processor', 'tesseract')
  const picture = createFilePathHandle(path.join(import.meta.dirname, 'fixtures/english.png'))
  const choose = (...langs: string[]) =>
    preferences.set('feature.file_processing.overrides', { tesseract: { options: { langs } } })
  await choose('eng', 'nowhere')
  await expect(service.ocrImage(picture)).rejects.toThrow('could not get its languages')
  await choose('eng')
  await expect(service.ocrImage(picture)).resolves.not.toBe('')
})

it('says before there is a job what can not work', async () => {
  const { service, input, configure, folder } = await testProcessing()
  const start = (changes: object) => service.startJob({ ...input('mineru'), ...changes } as never)
  await expect(start({ output: undefined })).rejects.toThrow('requires a path output target')
  await expect(start({ processorId: undefined })).rejects.toThrow('is not configured')
  await expect(start({ processorId: 'local-paddleocr' })).rejects.toThrow(
    'does not support document_to_markdown',
  )
  await expect(start({ file: createFilePathHandle(folder) })).rejects.toThrow('does not support directories')
  await expect(start({ file: createFilePathHandle(`${folder}/gone.pdf`) })).rejects.toThrow('ENOENT')
  await configure([])
  const { id } = await start({})
  await expect.poll(() => jobService.getById(id)?.error?.message).toContain('has no API key')
})

it.each([
  ['./notes/full.MD', TEXT],
  ['../out.md', 'Unsafe zip entry path'],
  ['C:\\out.md', 'Unsafe zip entry path'],
  ['picture.png', 'does not contain a markdown file'],
])('takes the Markdown out of an archive, but not from %s elsewhere', async (name, outcome) => {
  const { folder } = await testProcessing()
  const file = path.join(folder, 'result.zip')
  writeFileSync(file, zip({ [name]: TEXT }))
  const read = readMarkdownFromZipFile(file).then(
    (bytes) => Buffer.from(bytes).toString(),
    (error: Error) => error.message,
  )
  expect(await read).toContain(outcome)
})
