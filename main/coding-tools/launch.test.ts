import fs from 'node:fs/promises'
import path from 'node:path'

import { lacksCertificates } from '@runtime/fixtures/lacks'
import { startNodeMirror } from '@tests/support/nodeMirror'
import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { application } from '../core/application'
import { BinaryManager } from '../binaries/BinaryManager'
import { CacheService } from '../data/CacheService'
import { DbService } from '../data/db/DbService'
import { PreferenceService } from '../data/PreferenceService'
import { refreshShellEnv } from '../services/environment/shellEnvironment'
import { ProxyService } from '../services/network/ProxyService'
import { CodeCliService } from './CodeCliService'

const services = { DbService, CacheService, PreferenceService, ProxyService, BinaryManager, CodeCliService }
let app: TestApp<typeof services>
const at = (...names: string[]) => path.join(app.folder, ...names)
const write = async (name: string, text: string) => {
  await fs.mkdir(path.dirname(at(name)), { recursive: true })
  await fs.writeFile(at(name), text, { mode: 0o755 })
}

beforeEach(async () => {
  app = await testApp({ services })
  await write('.bash_profile', `export PATH="${at('bin')}:/usr/bin:/bin" MISE_ENV=mine`)
  vi.stubEnv('HOME', app.folder)
  vi.stubEnv('SHELL', '/bin/bash')
  await refreshShellEnv()
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await app.stop()
})

const KEY = `it's "100%" \\ $HOME & 'more'\nand a second line`

it.runIf(process.platform === 'linux')(
  'opens a tool in the chosen folder, with a key that stands on no command line and in no file',
  async () => {
    // Hands the work to another process and ends, as terminals do that run already.
    await write('bin/x-terminal-emulator', `#!/bin/sh\nprintf %s "$*" > ${at('line')}\nshift\n"$@" &`)
    await write(
      'bin/claude',
      `#!/bin/sh\nprintf %s "$API_KEY|$PWD|$MISE_ENV" > ${at('seen.new')}; mv ${at('seen.new')} ${at('seen')}`,
    )
    await fs.mkdir(at("it's a folder"))
    const launch = { cliTool: 'claude-code', directory: at("it's a folder"), terminal: 'kitty' } as const
    expect(await app.get('CodeCliService').run({ ...launch, env: { API_KEY: KEY } })).toEqual({
      success: true,
    })
    await vi.waitFor(async () => {
      expect(await fs.readFile(at('seen'), 'utf8')).toBe(`${KEY}|${at("it's a folder")}|`)
    })
    expect(await fs.readFile(at('line'), 'utf8')).toMatch(/^-e \/bin\/sh \S+\.command$/)
    expect(await fs.readdir(application.getPath('app.temp'))).toEqual([])
  },
)

it.runIf(process.platform === 'linux')('says why nothing has started, and leaves no key behind', async () => {
  const run = () => app.get('CodeCliService').run({ cliTool: 'openai-codex', directory: app.folder })
  const preferences = app.get('PreferenceService')
  const settings = preferences.get('feature.binary.install_settings')
  await preferences.set('feature.binary.install_settings', { ...settings, npmRegistry: 'nowhere' })
  expect(await run()).toEqual({ success: false, message: 'npm registry must be a valid HTTP(S) URL' })
  await write('bin/codex', '#!/bin/sh')
  await write('bin/x-terminal-emulator', '#!/bin/sh\nexit 3')
  expect(await run()).toEqual({ success: false, message: 'x-terminal-emulator ended with code 3' })
  expect(await fs.readdir(application.getPath('app.temp'))).toEqual([])
})

it.runIf(process.platform === 'linux' && process.arch === 'x64' && !lacksCertificates())(
  'installs a tool that is missing',
  async () => {
    const mirror = await startNodeMirror(app.folder, { '@google/gemini-cli': 'gemini' })
    try {
      vi.stubEnv('MISE_NODE_MIRROR_URL', mirror.url)
      const preferences = app.get('PreferenceService')
      const settings = preferences.get('feature.binary.install_settings')
      await preferences.set('feature.binary.install_settings', { ...settings, npmRegistry: mirror.url })
      await write('bin/x-terminal-emulator', `#!/bin/sh\nshift\n"$@" > ${at('said')}`)
      const launch = { cliTool: 'gemini-cli', directory: app.folder } as const
      expect(await app.get('CodeCliService').run(launch)).toEqual({ success: true })
      await vi.waitFor(async () => {
        expect(await fs.readFile(at('said'), 'utf8')).toBe('@google/gemini-cli@1.0.0\n')
      })
    } finally {
      mirror.stop()
    }
  },
)
