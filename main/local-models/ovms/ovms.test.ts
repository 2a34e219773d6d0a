import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'

import JSZip from 'jszip'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'

import { scriptFile } from '../../core/scripts'
import { spawnScript } from '../../services/environment/spawn'
import { applyModelPatch, createModelConfig, getImageModels, updateModelConfig } from './modelConfig'
import { buildPull, findModelDir } from './OvmsManager'
import { findProcessesOf, withDescendants } from './windowsProcesses'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'ovms-test-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

describe('the models of the server', () => {
  it('are served under their names, beside what others have written', async () => {
    const file = path.join(folder, 'models/config.json')
    await createModelConfig(file)
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
      mediapipe_config_list: [],
      model_config_list: [],
    })
    writeFileSync(file, JSON.stringify({ model_config_list: [{ config: {} }], monitoring: { metrics: {} } }))
    expect(await getImageModels(file)).toEqual([])
    await updateModelConfig(file, 'Small', 'OpenVINO/small')
    await updateModelConfig(file, 'FLUX', 'OpenVINO/flux')
    await updateModelConfig(file, 'Tiny', 'OpenVINO/small')
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
      model_config_list: [{ config: {} }],
      monitoring: { metrics: {} },
      mediapipe_config_list: [
        { name: 'Tiny', base_path: 'OpenVINO/small' },
        { name: 'FLUX', base_path: 'OpenVINO/flux' },
      ],
    })
    expect(await getImageModels(file)).toEqual([{ name: 'FLUX', base_path: 'OpenVINO/flux' }])
  })

  it.each(['', '.', '..', 'OpenVINO/../..', '../models-of-others/x', '/etc'])(
    'never lie outside their folder: "%s"',
    (id) => {
      expect(findModelDir(folder, id)).toBeUndefined()
    },
  )

  it('get the files of the first patch that is made for them', async () => {
    const modelDir = path.join(folder, 'models/OpenVINO/Qwen3-8B-int4-ov')
    for (const [patch, text] of Object.entries({ phi: 'no', 'qwen3-8b': 'yes' })) {
      mkdirSync(path.join(folder, 'patch', patch), { recursive: true })
      writeFileSync(path.join(folder, 'patch', patch, 'graph.pbtxt'), text)
    }
    mkdirSync(modelDir, { recursive: true })
    await applyModelPatch(path.join(folder, 'patch'), modelDir)
    expect(readFileSync(path.join(modelDir, 'graph.pbtxt'), 'utf8')).toBe('yes')
  })

  it('are downloaded by the tool of the installation', () => {
    const request = { modelName: 'My "8B"', modelId: 'OpenVINO/x', modelSource: '', task: 'rerank' }
    const { args, env } = buildPull('/ovms', request, { Path: 'C:\\Windows', HF_TOKEN: 'kept' })
    expect(args.join('|')).toBe(
      '--pull|--model_repository_path|/ovms/models|--source_model|OpenVINO/x|--model_name|My "8B"|--target_device|GPU|--task|rerank|--overwrite_models',
    )
    expect(env).toEqual({
      HF_TOKEN: 'kept',
      OVMS_DIR: '/ovms',
      PYTHONHOME: '/ovms/python',
      PATH: 'C:\\Windows;/ovms;/ovms/python',
    })
    const elsewhere = buildPull('/ovms', { ...request, modelSource: 'https://hub.example' }, {})
    expect(elsewhere.env).toMatchObject({ HF_ENDPOINT: 'https://hub.example' })
  })
})

it('finds the server by its place, and all that it has started', () => {
  const list = [
    [1, 0, null],
    [7, 1, 'C:\\Users\\Jürgen\\.zentristudio\\ovms\\OVMS\\ovms.exe'],
    [8, 7, 'C:\\Windows\\System32\\conhost.exe'],
    [9, 8, 'C:\\python.exe'],
    [10, 1, 'D:\\other\\ovms.exe'],
  ] as const
  const processes = list.map(([ProcessId, ParentProcessId, ExecutablePath]) => ({
    ProcessId,
    ParentProcessId,
    ExecutablePath,
  }))
  const found = findProcessesOf('c:/users/jürgen/.zentristudio/ovms/ovms/ovms.exe', processes)
  expect([found, withDescendants(found, processes)]).toEqual([[7], [7, 8, 9]])
})

// What it installs here is a script with the server's name.
describe.skipIf(process.platform === 'win32')('the installer', () => {
  it.each([
    ['takes what its publisher made, and keeps the models', 'right', 0],
    ['refuses anything else', 'wrong', 102],
    ['refuses what nobody vouches for', undefined, 102],
  ])('%s', async (_name, sum, expected) => {
    const zip = new JSZip().file('ovms/setupvars.bat', '').file('ovms/python/python.exe', '')
    const archive = await zip.file('ovms/ovms.exe', '#!/bin/sh\necho 1').generateAsync({ type: 'nodebuffer' })
    const right = createHash('sha256').update(archive).digest('hex')
    const digest = sum && `sha256:${sum === 'right' ? right : '0'.repeat(64)}`
    const server = createServer((request, response) => {
      const asset = { name: 'ovms_windows_2026_python_on.zip', browser_download_url: `${url}/zip`, digest }
      response.end(request.url === '/zip' ? archive : JSON.stringify({ assets: [asset] }))
    }).listen(0, '127.0.0.1')
    await once(server, 'listening')
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    const target = path.join(folder, 'ovms')
    mkdirSync(path.join(target, 'models/OpenVINO'), { recursive: true })
    const script = scriptFile('local-models/ovms/installOvms')
    const installer = spawnScript(script, [target], { env: { ...process.env, OVMS_RELEASE_URL: url } })
    const [code] = (await once(installer, 'exit')) as [number]
    server.close()
    expect([code, readdirSync(folder)]).toEqual([expected, ['ovms']])
    expect(readdirSync(path.join(target, 'models'))).toEqual(['OpenVINO'])
    expect(readdirSync(target)).toHaveLength(expected === 0 ? 6 : 1)
  })
})
