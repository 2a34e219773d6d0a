import fs from 'node:fs/promises'
import path from 'node:path'

import { afterEach, beforeEach, expect, it } from 'vitest'

import type { CliConfigWrite } from '@shared/ipc/codingTools'
import { testApp } from '@tests/support/testApp'
import { readCliConfigFiles, writeCliConfig } from './configFiles'

let app: Awaited<ReturnType<typeof testApp>>
const inHome = (...names: string[]) => path.join(app.folder, 'home', ...names)
const modeOf = async (file: string) => (await fs.stat(file)).mode & 0o777

beforeEach(async () => {
  app = await testApp({ services: {} })
  await fs.mkdir(inHome('.codex'), { recursive: true })
})
afterEach(() => app.stop())

const OWN = '# mine\nmodel = "my-model"\n'
const codex = (config: string): CliConfigWrite => ({
  cliTool: 'openai-codex',
  files: [
    { target: 'codex-config', content: config },
    { target: 'codex-auth', content: '{}' },
  ],
})

it('gives back what a person had written, with their key, when ours is taken out again', async () => {
  await fs.writeFile(inHome('.codex/config.toml'), OWN)
  const write = codex('model = "ours"')
  expect(await writeCliConfig({ ...write, isManaged: true })).toEqual({ success: true })
  await writeCliConfig({ ...codex('model = "another of ours"'), isManaged: true })

  expect(await readCliConfigFiles('openai-codex')).toMatchObject([
    { target: 'codex-config', content: 'model = "another of ours"', original: OWN },
    { target: 'codex-auth', content: '{}', original: null },
  ])
  const kept = inHome('.zentristudio/config/coding-tools/openai-codex.json')
  expect([await modeOf(inHome('.codex/auth.json')), await modeOf(kept)]).toEqual([0o600, 0o600])

  const [config, auth] = codex(OWN).files
  const files = [config!, { ...auth!, content: null }]
  await writeCliConfig({ cliTool: 'openai-codex', files, isManaged: false })
  await expect(fs.stat(kept)).rejects.toThrow('ENOENT')
  expect(await fs.readdir(inHome('.codex'))).toEqual(['config.toml'])
})

it('changes none of the files when one of them cannot be written', async () => {
  await fs.writeFile(inHome('.codex/config.toml'), OWN)
  await fs.mkdir(inHome('.codex/auth.json'))
  expect(await writeCliConfig(codex('new'))).toMatchObject({ success: false })
  expect(await fs.readFile(inHome('.codex/config.toml'), 'utf8')).toBe(OWN)
})

it('leaves a file alone that has changed since it was read', async () => {
  await fs.writeFile(inHome('.codex/config.toml'), OWN)
  const files = [{ target: 'codex-config', content: 'new', basedOn: 'older' }]
  expect(await writeCliConfig({ cliTool: 'openai-codex', files })).toMatchObject({ reason: 'changed' })
  expect(await fs.readFile(inHome('.codex/config.toml'), 'utf8')).toBe(OWN)
})

it('writes into the collection of settings to which a link leads', async () => {
  await fs.mkdir(inHome('dotfiles'))
  await fs.symlink(inHome('dotfiles/codex.toml'), inHome('.codex/config.toml'))
  await writeCliConfig(codex('first'))
  await writeCliConfig(codex('second'))
  expect(await fs.readFile(inHome('dotfiles/codex.toml'), 'utf8')).toBe('second')
  expect((await fs.lstat(inHome('.codex/config.toml'))).isSymbolicLink()).toBe(true)
})

it.each([
  ['claude-settings', 'claude-settings is not a config file of openai-codex'],
  ['codex-config', 'Duplicate config target: codex-config'],
])('refuses a request that names %s besides, and writes nothing', async (target, message) => {
  const { cliTool, files } = codex('new')
  const answer = await writeCliConfig({ cliTool, files: [...files, { target, content: 'x' }] })
  expect(answer).toEqual({ success: false, message })
  await expect(fs.stat(inHome('.codex/config.toml'))).rejects.toThrow('ENOENT')
})
