import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import JSZip from 'jszip'
import { afterEach, beforeEach, expect, it } from 'vitest'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { mcpServerService } from '@main/data/mcp/McpServerService'
import { testApp, type TestApp } from '@tests/support/testApp'

import { application } from '../../core/application'
import { McpCatalogService } from '../McpCatalogService'
import { McpRuntimeService } from '../McpRuntimeService'
import { applyPlatformOverrides, buildResolvedEnv, validateArgs } from './launchConfig'
import { McpPackageService } from './McpPackageService'

const services = { DbService, CacheService, McpPackageService, McpRuntimeService, McpCatalogService }
let app: TestApp<typeof services>
const folder = () => application.getPath('feature.mcp')

beforeEach(async () => {
  app = await testApp({ services })
})
afterEach(() => app.stop())

async function pack({ name = 'tester', version = '1', files = {} as Record<string, string> } = {}) {
  const zip = new JSZip()
  const mcp_config = {
    command: 'node',
    args: ['${__dirname}/server.js', '${user_config.key}'],
    env: { KEY: '${user_config.key}' },
  }
  zip.file(
    'manifest.json',
    JSON.stringify({ manifest_version: '0.2', name, version, server: { mcp_config } }),
  )
  for (const [file, text] of Object.entries(files)) zip.file(file, text)
  zip.file('link', '/etc', { unixPermissions: 0o120777 })
  return zip.generateAsync({ type: 'uint8array', platform: 'UNIX' })
}
const upload = async (parts: Parameters<typeof pack>[0], fileName = 'a.mcpb') =>
  app.get('McpPackageService').uploadMcpb(await pack(parts), fileName)

it('installs a newer package over an older one, and changes nothing when one is broken', async () => {
  const first = await upload({ files: { 'old.txt': '', 'server.js': '1' } })
  expect(first).toMatchObject({ success: true, data: { extractDir: path.join(folder(), 'server-tester') } })
  await upload({ version: '2', files: { 'server.js': '2' } }, 'Übersetzer 翻译.mcpb')
  expect(readdirSync(path.join(folder(), 'server-tester')).sort()).toEqual(['manifest.json', 'server.js'])

  const cut = (await pack({ version: '3', files: { 'server.js': 'x'.repeat(5000) } })).slice()
  cut.fill(7, 60, 400)
  expect(await app.get('McpPackageService').uploadMcpb(cut, 'a.mcpb')).toMatchObject({ success: false })
  for (const name of ['../x', 'x/../server-tester'])
    expect(await upload({ name })).toMatchObject({ success: false, error: expect.stringContaining('Path') })
  expect(await upload({}, 'a.zip')).toMatchObject({ error: expect.stringContaining('expected a .mcpb file') })
  expect(readFileSync(path.join(folder(), 'server-tester/server.js'), 'utf8')).toBe('2')
  expect(readdirSync(folder())).toEqual(['server-tester'])
})

it('finds a whole package after the program has ended in the middle', async () => {
  const id = '0b6fa1f2-6a2e-4a0b-9a51-0f8e3c3d2a11'
  for (const name of [
    `server-a.backup-${id}`,
    `server-a.staged-${id}`,
    'server-b',
    `server-b.backup-${id}`,
  ]) {
    mkdirSync(path.join(folder(), name))
    writeFileSync(path.join(folder(), name, 'from'), name)
  }
  await app.restart()
  expect(readdirSync(folder()).sort()).toEqual(['server-a', 'server-b'])
  expect(readFileSync(path.join(folder(), 'server-a/from'), 'utf8')).toContain('backup')
  expect(readFileSync(path.join(folder(), 'server-b/from'), 'utf8')).toBe('server-b')
})

it('removes the folder of the server that goes, whatever it is called now', async () => {
  await upload({ name: 'a' })
  await upload({ name: 'b' })
  const dxtPath = path.join(folder(), 'server-a')
  const [server, copy] = ['b', 'c'].map((name) => mcpServerService.create({ name, dxtPath }))
  await app.get('McpRuntimeService').removeServer(server!.id)
  expect(existsSync(dxtPath)).toBe(true) // The copy still needs it.
  mcpServerService.delete(server!.id)
  await app.get('McpRuntimeService').removeServer(copy!.id)
  expect(readdirSync(folder())).toEqual(['server-b'])
})

it('starts packages with what the person has filled in, and with nothing that they must not ask for', () => {
  const launch = {
    command: 'node',
    args: ['${__dirname}/a.js', '${user_config.key}', '${user_config.other}', '${user_config.folder}'],
    env: { KEY: '${user_config.key}', OPTIONAL: '${user_config.optional}' },
    platform_overrides: { [process.platform]: { command: 'deno' } },
  }
  expect(applyPlatformOverrides(launch, '/p', { key: 'k', folder: '${HOME}/a', optional: '' })).toEqual({
    command: 'deno',
    args: ['/p/a.js', 'k', '${user_config.other}', `${application.getPath('sys.home')}/a`],
    env: { KEY: 'k', OPTIONAL: '' },
  })
  const folders = { command: 'node', args: ['a.js', '${user_config.folders}'], env: {} }
  for (const given of ['${HOME}/a\n/b c', '["${HOME}/a","/b c"]'])
    expect(applyPlatformOverrides(folders, '/p', { folders: given }, ['folders']).args).toEqual([
      'a.js',
      `${application.getPath('sys.home')}/a`,
      '/b c',
    ])
  expect(() => buildResolvedEnv({ dyld_insert: '' }, '/p')).toThrow('not allowed')
  expect(() => validateArgs(['a/../b'])).toThrow('index 0')
  expect(validateArgs(['..'])).toEqual(['..'])
})
