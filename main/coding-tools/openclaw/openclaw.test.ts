import { spawn } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import path from 'node:path'

import { ENDPOINT_TYPE, type Model } from '@shared/data/model'
import { lacks } from '@runtime/fixtures/lacks'
import { freePort } from '@tests/support/freePort'
import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'

import { BinaryManager } from '../../binaries/BinaryManager'
import { CacheService } from '../../data/CacheService'
import { DbService } from '../../data/db/DbService'
import { modelService } from '../../data/model/ModelService'
import { PreferenceService } from '../../data/PreferenceService'
import { providerService } from '../../data/provider/ProviderService'
import { refreshShellEnv } from '../../services/environment/shellEnvironment'
import { ProxyService } from '../../services/network/ProxyService'
import { listeningLine } from './gatewayProcess'
import { formatOpenAIUrl, toOpenClawModel } from './modelSource'
import { OpenClawService } from './OpenClawService'
import { openClawFolder, sanitizeOpenClawDiagnostic } from './program'

/** Behaves as OpenClaw does, as far as we know it. What it says of its settings can be put into "report". */
const PROGRAM = `
const fs = require('node:fs')
const file = process.env.OPENCLAW_CONFIG_PATH
const config = () => JSON.parse(fs.readFileSync(file, 'utf8').replace('// mine', ''))
const closed = (properties) => ({ type: 'object', properties, additionalProperties: false })
const provider = closed({ baseUrl: {}, apiKey: {}, api: {}, models: { items: closed({ id: {}, name: {} }) } })
const answers = {
  'config validate --json': () => {
    const report = __dirname + '/report'
    const { issues } = fs.existsSync(report) ? JSON.parse(fs.readFileSync(report, 'utf8')) : {}
    console.log(JSON.stringify({ valid: !issues, path: file, issues }))
    process.exitCode = issues ? 1 : 0
  },
  'config schema': () =>
    console.log(JSON.stringify({ properties: { models: { properties: { providers: { additionalProperties: provider } } } } })),
  'gateway run --force': () => {
    if (fs.existsSync(__dirname + '/broken')) return console.error('It is broken'), process.exit(1)
    fs.copyFileSync(file, file + '.last-good')
    const live = ({ url }, response) =>
      url === '/crash' ? process.exit(1) : response.end('{"ok": true, "status": "live"}')
    require('node:http').createServer(live).listen(config().gateway.port, '127.0.0.1')
  },
  wait: () => setInterval(() => {}, 1000),
}
answers[process.argv.slice(2).join(' ')]()
`

const services = {
  DbService,
  CacheService,
  PreferenceService,
  ProxyService,
  BinaryManager,
  OpenClawService,
}

describe.runIf(process.platform === 'linux')('the gateway of OpenClaw', () => {
  let app: TestApp<typeof services>
  let port: number
  const openClaw = () => app.get('OpenClawService')
  const bin = (name: string) => path.join(app.folder, 'bin', name)
  const config = () => JSON.parse(readFileSync(openClawFolder('openclaw.json'), 'utf8'))

  beforeEach(async () => {
    app = await testApp({ services })
    mkdirSync(bin(''))
    writeFileSync(bin('openclaw.cjs'), PROGRAM)
    const start = `#!/bin/sh\nexec '${process.execPath}' '${bin('openclaw.cjs')}' "$@"`
    writeFileSync(bin('openclaw'), start, { mode: 0o755 })
    writeFileSync(
      path.join(app.folder, '.bash_profile'),
      `export PATH="${bin('')}:/usr/bin:/bin" OPENCLAW_X=1`,
    )
    vi.stubEnv('HOME', app.folder)
    vi.stubEnv('SHELL', '/bin/bash')
    await refreshShellEnv()

    providerService.create({
      providerId: 'mine',
      name: 'Mine',
      defaultChatEndpoint: 'openai-chat-completions',
      endpointConfigs: { 'openai-chat-completions': { baseUrl: 'http://127.0.0.1:4999' } },
      apiKeys: [{ id: 'first', key: 'sk-mine', isEnabled: true }],
    })
    providerService.update('mine', { isEnabled: true })
    modelService.create(modelService.enrichCreateItems([{ providerId: 'mine', modelId: 'model-1' }]))
    port = await freePort()
    await app.get('PreferenceService').set('feature.openclaw.gateway_port', port)
    await app.get('PreferenceService').set('feature.openclaw.selected_model_id', 'mine::model-1')
  })
  afterEach(async () => {
    await openClaw().stopGateway()
    vi.unstubAllEnvs()
    await app.stop()
  })

  it.skipIf(lacks('ss'))('runs on the chosen model beyond the application, and alone is ended', async () => {
    mkdirSync(openClawFolder(), { recursive: true })
    writeFileSync(openClawFolder('openclaw.json'), '{\n  // mine\n  "channels": { "irc": {} }\n}')
    const other = spawn(bin('openclaw'), ['wait'])
    onTestFinished(() => void other.kill())
    const first = openClaw().startGateway()
    expect(await openClaw().startGateway()).toEqual({
      success: false,
      message: 'Gateway is already starting',
    })
    expect(await first).toEqual({ success: true })

    const text = readFileSync(openClawFolder('openclaw.json'), 'utf8')
    expect(text).toContain('// mine')
    expect(JSON.parse(text.replace('// mine', ''))).toMatchObject({
      channels: { irc: {} },
      gateway: { mode: 'local', port, bind: 'loopback', auth: { mode: 'token', token: expect.any(String) } },
      models: {
        providers: {
          vorelith: {
            baseUrl: 'http://127.0.0.1:4999/v1',
            apiKey: 'sk-mine',
            api: 'openai-completions',
            models: [{ id: 'model-1', name: expect.any(String) }],
          },
        },
      },
      agents: { defaults: { model: { primary: 'vorelith/model-1' } } },
    })
    expect(statSync(openClawFolder('openclaw.json')).mode & 0o777).toBe(0o600)

    await app.restart()
    expect(await openClaw().getStatus()).toEqual({ status: 'running', port })
    expect(await openClaw().stopGateway()).toEqual({ success: true })
    await expect(fetch(`http://127.0.0.1:${port}/healthz`)).rejects.toThrow()
    expect(other.exitCode ?? other.signalCode).toBeNull()
    for (const name of readdirSync(openClawFolder()))
      expect(readFileSync(openClawFolder(name), 'utf8')).not.toContain('sk-mine')
  })

  it('says why it doesn’t start, and leaves no key behind', async () => {
    const why = async () => {
      const result = await openClaw().startGateway()
      expect(config().models.providers).toEqual({})
      return result.success ? undefined : result.message
    }
    const report = (...paths: string[]) => {
      const issues = paths.map((name) => ({ path: name, message: 'odd' }))
      writeFileSync(bin('report'), JSON.stringify({ issues }))
    }
    report('a', 'b', 'c', 'd', 'e', 'f', 'g')
    expect(await why()).toBe(
      'The configuration file of OpenClaw has errors:\na: odd\nb: odd\nc: odd\nd: odd\ne: odd\n… and 2 more',
    )
    report('models.providers.vorelith.api')
    expect(await why()).toMatch(/does not fit this version of Vorelith.*\n.*vorelith\.api: odd$/)
    writeFileSync(bin('report'), '{}')
    writeFileSync(bin('broken'), '')
    expect(await why()).toBe('It is broken')
    expect((await openClaw().getStatus()).status).toBe('error')
  })

  it('leaves its key behind only until the next start when it ends by itself', async () => {
    expect(await openClaw().startGateway()).toEqual({ success: true })
    await app.restart()
    expect(config().models.providers).toMatchObject({ vorelith: { apiKey: 'sk-mine' } })
    await expect(fetch(`http://127.0.0.1:${port}/crash`)).rejects.toThrow()
    await app.restart()
    await vi.waitFor(() => expect(config().models.providers).toEqual({})) // Once everything else is up.
  })

  it('can be stopped while it starts', async () => {
    const started = openClaw().startGateway()
    expect(await openClaw().stopGateway()).toEqual({ success: true })
    expect(await openClaw().getStatus()).toEqual({ status: 'stopped', port })
    const next = openClaw().startGateway()
    expect(await started).toEqual({ success: false, message: 'Gateway was stopped' })
    expect(await next).toEqual({ success: true })
  })

  it('never touches another program at its port', async () => {
    const other = createServer((_, response) => response.end('{}')).listen(port, '127.0.0.1')
    expect(await openClaw().startGateway()).toEqual({
      success: false,
      message: `Port ${port} is already in use by another application. Please choose a different port.`,
    })
    expect((await openClaw().getStatus()).status).toBe('stopped')
    expect(await openClaw().stopGateway()).toEqual({ success: false, message: 'Failed to stop gateway' })
    other.close()
  })
})

it('finds who listens in what Windows says, in any language', () => {
  const connections = [
    '  TCP    127.0.0.1:18790        0.0.0.0:0              ABHÖREN         41',
    '  TCP    127.0.0.1:187901       0.0.0.0:0              ABHÖREN         42',
    '  TCP    127.0.0.1:18790        127.0.0.1:52000        HERGESTELLT     41',
    '  TCP    127.0.0.1:52000        127.0.0.1:18790        HERGESTELLT     43',
    '  TCP    [::1]:18790            [::]:0                 ABHÖREN         44',
  ].join('\r\n')
  const found = connections.matchAll(listeningLine(18790))
  expect(Array.from(found, ([, id]) => id)).toEqual(['41', '44'])
})

it('hides secrets in what OpenClaw says', () => {
  const said = 'headers: {"password": "a \\"b\\" c", authorization: Bearer abc}, sent Basic dXNlcg== for x'
  expect(sanitizeOpenClawDiagnostic(said)).toBe(
    'headers: {"password": [REDACTED], authorization: [REDACTED]}, sent Basic [REDACTED] for x',
  )
})

it.each([
  ['openai', 'https://api.openai.com/', 'https://api.openai.com/v1'],
  ['zhipu', 'https://open.bigmodel.cn/api/paas/v4', 'https://open.bigmodel.cn/api/paas/v4'],
  ['github', 'https://models.github.ai/inference', 'https://models.github.ai/inference'],
  ['gateway', 'https://ai-gateway.example.com/v1/ai', 'https://ai-gateway.example.com/v1'],
  [
    'gemini',
    'https://generativelanguage.googleapis.com',
    'https://generativelanguage.googleapis.com/v1beta/openai',
  ],
  ['ollama', 'http://localhost:11434/api', 'http://localhost:11434/v1'],
])('reaches %s at %s', (id, host, expected) => {
  expect(formatOpenAIUrl({ id }, host)).toBe(expected)
})

it('tells OpenClaw what a model takes and costs, in dollars alone', () => {
  const price = (perMillionTokens: number, currency = 'USD') => ({ perMillionTokens, currency })
  const model: Model = {
    id: 'mine::big',
    providerId: 'mine',
    apiModelId: 'big',
    name: 'Big',
    capabilities: ['reasoning'],
    endpointTypes: [ENDPOINT_TYPE.OPENAI_RESPONSES],
    inputModalities: ['text', 'image', 'audio'],
    contextWindow: 1000,
    pricing: { input: price(1), output: price(2), cacheRead: price(3, 'CNY'), cacheWrite: price(4) },
    supportsStreaming: true,
    isEnabled: true,
    isHidden: false,
  }
  expect(toOpenClawModel(model)).toEqual({
    id: 'big',
    name: 'Big',
    contextWindow: 1000,
    reasoning: true,
    input: ['text', 'image'],
    cost: { input: 1, output: 2, cacheWrite: 4 },
  })
  const inYuan = { ...model, pricing: { input: price(1, 'CNY'), output: price(2) } }
  expect(toOpenClawModel(inYuan).cost).toBeUndefined()
})
