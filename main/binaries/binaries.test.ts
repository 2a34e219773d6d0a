import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { lacksCertificates } from '@runtime/fixtures/lacks'
import { startNodeMirror } from '@tests/support/nodeMirror'
import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { CacheService } from '../data/CacheService'
import { DbService } from '../data/db/DbService'
import { PreferenceService } from '../data/PreferenceService'
import { executeCommand } from '../services/environment/executeCommand'
import { refreshShellEnv } from '../services/environment/shellEnvironment'
import { ProxyService } from '../services/network/ProxyService'
import { BinaryManager } from './BinaryManager'
import { normalizeDefinitions, validateCustomDefinition } from './catalog'
import { parseInstallUrl } from './isolatedEnvironment'

const canInstall = process.platform === 'linux' && process.arch === 'x64' && !lacksCertificates()

describe.runIf(canInstall)('tools installed by mise', () => {
  const services = { DbService, CacheService, PreferenceService, ProxyService, BinaryManager }
  let app: TestApp<typeof services>
  let mirror: Awaited<ReturnType<typeof startNodeMirror>>
  const manager = () => app.get('BinaryManager')
  const stateOf = async (name: string) => (await manager().getToolSnapshot(name)).application?.status

  beforeEach(async () => {
    app = await testApp({ services })
    mirror = await startNodeMirror(app.folder, { '@google/gemini-cli': 'gemini', greeter: 'greet' })
    vi.stubEnv('HOME', app.folder)
    vi.stubEnv('MISE_NODE_MIRROR_URL', mirror.url)
    const preferences = app.get('PreferenceService')
    const settings = preferences.get('feature.binary.install_settings')
    await preferences.set('feature.binary.install_settings', { ...settings, npmRegistry: mirror.url })
  })
  afterEach(async () => {
    mirror.stop()
    vi.unstubAllEnvs()
    await app.stop()
  })

  it('are installed once for two who ask, and keep the runtime that they need', async () => {
    const both = Promise.all([manager().installByName('gemini'), manager().installByName('gemini')])
    await expect(manager().removeTool('gemini')).rejects.toThrow('Tool gemini is already installing')
    await both
    expect(mirror.installed()).toEqual(['@google/gemini-cli@1.0.0'])
    expect((await manager().getToolSnapshot('gemini')).availability).toMatchObject({
      source: 'mise',
      version: '1.0.0',
    })
    expect(await manager().removeTool('node')).toMatchObject({
      reason: 'dependency_blocked',
      dependents: ['gemini'],
    })
    expect(await manager().removeTool('gemini')).toEqual({ status: 'removed' })
    expect(await manager().removeTool('node')).toEqual({ status: 'removed' })
    expect([await stateOf('gemini'), await stateOf('node')]).toEqual(['absent', 'absent'])
  })

  it('run in a folder with settings of mise without obeying them', async () => {
    await manager().addCustomTool({ name: 'greet', tool: 'npm:greeter' })
    const seen = path.join(app.folder, 'seen')
    const foreign = path.join(app.folder, 'foreign')
    mkdirSync(foreign)
    writeFileSync(path.join(foreign, 'mise.toml'), `[env]\nA = "{{ exec(command='touch ${seen}') }}"`)
    const { availability } = await manager().getToolSnapshot('greet')
    const command = `cd ${foreign} && ${(availability as { path: string }).path}; ls ${app.folder}`
    const said = await executeCommand('sh', ['-c', command], { env: await refreshShellEnv() })
    expect(said).toContain('greeter@1.0.0')
    expect(said).not.toContain('seen')
  })

  it('come whole the next time when the application quits in the middle', async () => {
    const cut = expect(manager().installByName('gemini')).rejects.toThrow('mise use')
    await vi.waitFor(() => expect(mirror.installed()).toHaveLength(1))
    await app.restart()
    await cut
    expect(await stateOf('gemini')).toBe('absent')
    await manager().installByName('gemini')
    expect([await stateOf('gemini'), mirror.installed().length]).toEqual(['applied', 2])
  })

  it('come in the version that stands behind their name', async () => {
    await manager().addCustomTool({ name: 'greet', tool: 'npm:greeter@2.0.0' })
    expect([await stateOf('greet'), mirror.installed()]).toEqual(['applied', ['greeter@2.0.0']])
  })

  it('stay away when what was downloaded is not what was published, and can be tried again', async () => {
    mirror.damage()
    const tool = { name: 'greet', tool: 'npm:greeter' }
    await manager().addCustomTool(tool)
    const { operation, definition } = await manager().getToolSnapshot('greet')
    expect(operation).toMatchObject({ status: 'failed', error: expect.stringMatching(/checksum/i) })
    expect([definition, await stateOf('greet'), mirror.installed()]).toEqual([tool, 'absent', []])
  })
})

describe('tools that people add', () => {
  it.each([
    [{ name: '-g', tool: 'x' }, 'Invalid tool name: -g'],
    [{ name: 'x', tool: '--cd=/' }, 'Invalid tool key: --cd=/'],
    [{ name: 'claude', tool: 'npm:other' }, 'Tool claude must use its canonical specification'],
    [{ name: 'nodejs', tool: 'core:node@20' }, 'Runtime nodejs must use its canonical runtime specification'],
    [{ name: 'codex2', tool: 'codex@1' }, 'Tool specification codex@1 is already provided by codex'],
    [{ name: 'mine', tool: 'npm:b' }, 'Tool mine is already defined with a different specification'],
  ])('are refused when they could do something else: %j', (definition, message) => {
    const existing = [{ name: 'mine', tool: 'npm:a' }]
    expect(() => validateCustomDefinition(definition, existing)).toThrow(message)
  })

  it('keep their version from earlier lists, without those that have become ours', () => {
    const stored = [
      { name: 'a', tool: 'npm:a', version: '1' },
      { name: 'b', tool: 'npm:a' },
      { name: 'claude', tool: 'claude' },
      'x',
    ]
    expect(normalizeDefinitions(stored)).toEqual({
      definitions: [{ name: 'a', tool: 'npm:a', requestedVersion: '1' }],
      skipped: ['b', 'claude', 'a string without a name'],
    })
  })
})

it.each([
  [' https://mirror.example/ ', 'https://mirror.example'],
  ['  ', undefined],
  ['ftp://mirror.example', 'npm registry must be a valid HTTP(S) URL'],
  ['https://me:secret@mirror.example', 'npm registry must not contain embedded credentials'],
])('takes the source %j for %s', (value, expected) => {
  const parse = () => {
    try {
      return parseInstallUrl(value, 'npm registry')
    } catch (error) {
      return (error as Error).message
    }
  }
  expect(parse()).toBe(expected)
})
