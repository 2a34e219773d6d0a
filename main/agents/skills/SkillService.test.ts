import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

import { lacks } from '@runtime/fixtures/lacks'
import { app as runtimeApp } from '@runtime'
import iconv from 'iconv-lite'
import JSZip from 'jszip'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { application } from '@main/core/application'
import { agentGlobalSkillService } from '@main/data/agent/AgentGlobalSkillService'
import { DbService } from '@main/data/db/DbService'
import { refreshShellEnv } from '@main/services/environment/shellEnvironment'
import { type TestApp, testApp } from '@tests/support/testApp'

import { SkillService } from './SkillService'
import { getMirrorRoot } from './skillMirror'

const services = { DbService, SkillService }
let app: TestApp<typeof services>
beforeEach(async () => {
  app = await testApp({ services })
})
afterEach(async () => {
  await app.stop()
  vi.unstubAllEnvs()
})

const skills = () => app.get('SkillService')
const library = () => application.getPath('feature.agents.skills')
const descriptor = (name: string, text = 'Do it.') =>
  `---\nname: ${name}\ndescription: Knows ${name}\n---\n${text}`

function put(name: string, text?: string, folder = path.join(app.folder, 'from', name)): string {
  mkdirSync(folder, { recursive: true })
  writeFileSync(path.join(folder, 'SKILL.md'), descriptor(name, text))
  return folder
}

async function pack(files: Record<string, string>, change = (bytes: Buffer) => bytes): Promise<string> {
  const zip = new JSZip()
  for (const [name, text] of Object.entries(files)) zip.file(name, text, { createFolders: false })
  const file = path.join(app.folder, `${crypto.randomUUID()}.zip`)
  writeFileSync(file, change(await zip.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' })))
  return file
}

it('installs skills from folders and archives, with all that belongs to them', async () => {
  const folder = put('tides')
  symlinkSync('/etc/hostname', path.join(folder, 'link'))
  expect(await skills().installFromDirectory(folder)).toMatchObject({ source: 'local', folderName: 'tides' })
  expect(readdirSync(path.join(library(), 'tides'))).toEqual(['SKILL.md'])

  const file = await pack({ 'stars/SKILL.md': descriptor('stars'), 'stars/more/a.txt': 'A' })
  const skill = await skills().installFromZip(file)
  expect(skill).toMatchObject({ source: 'zip', description: 'Knows stars' })
  expect(readFileSync(path.join(getMirrorRoot(), 'stars/more/a.txt'), 'utf8')).toBe('A')

  await skills().uninstall(skill.id)
  expect([readdirSync(library()), readdirSync(getMirrorRoot())]).toEqual([['tides'], ['tides']])
})

it.each([
  ['gb18030', '模板'],
  ['utf8', '模板'],
  ['gb18030', '图\\模板'], // As old programs of Windows write folders.
])('reads names in archives that do not say to be written in %s: %s', async (encoding, written) => {
  vi.spyOn(runtimeApp, 'getLocale').mockReturnValue('zh-CN')
  const name = Buffer.from(iconv.encode(written, encoding)).toString('latin1')
  const held = 'x'.repeat(name.length)
  const file = await pack({ 'stars/SKILL.md': descriptor('stars'), [`stars/${held}.md`]: 'A' }, (bytes) =>
    Buffer.from(bytes.toString('latin1').replaceAll(held, name), 'latin1'),
  )
  await skills().installFromZip(file)
  const found = readdirSync(path.join(library(), 'stars'), { recursive: true, encoding: 'utf8' })
  expect(found.filter((file) => file.endsWith('.md')).toSorted()).toEqual([
    'SKILL.md',
    path.normalize(`${written.replace('\\', '/')}.md`),
  ])
})

it('refuses archives that climb out of their folder or are too large, and leaves nothing behind', async () => {
  const claimMuch = (bytes: Buffer) => {
    bytes.writeUInt32LE(300 * 1024 ** 2, bytes.indexOf('PK\x01\x02') + 24)
    return bytes
  }
  const skill = { 'SKILL.md': descriptor('x') }
  const many = Object.fromEntries(Array.from({ length: 5000 }, (_, index) => [`${index}`, '']))
  const cases: [string, string][] = [
    [await pack({ ...skill, '../../climbed': 'x' }), 'invalid relative path'],
    [await pack(skill, claimMuch), 'ZIP too large'],
    [await pack({ ...skill, ...many }), 'ZIP has too many files'],
    [await pack({ 'README.md': 'x' }), 'No skill directory found'],
  ]
  for (const [file, message] of cases) await expect(skills().installFromZip(file)).rejects.toThrow(message)
  expect([readdirSync(library()), readdirSync(application.getPath('app.temp'))]).toEqual([[], []])
})

it.skipIf(lacks('git'))('installs the skill of a repository that a marketplace names', async () => {
  const origin = path.join(app.folder, 'hub/ann/tools')
  put('tides', 'From the hub.', path.join(origin, 'skills/tides'))
  symlinkSync(put('secrets'), path.join(origin, 'skills/out'))
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', origin, '-c', 'user.name=a', '-c', 'user.email=a', ...args]).toString()
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'a')
  vi.stubEnv('GIT_CONFIG_COUNT', '1')
  vi.stubEnv('GIT_CONFIG_KEY_0', `url.${path.join(app.folder, 'hub')}/.insteadOf`)
  vi.stubEnv('GIT_CONFIG_VALUE_0', 'https://github.com/')
  await refreshShellEnv()

  const fetching = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response())
  const skill = await skills().install('claude-plugins:ann/tools/skills/tides')
  expect(skill.sourceUrl).toBe('https://github.com/ann/tools/tree/main/skills/tides')
  expect(fetching).toHaveBeenCalledOnce()
  fetching.mockRestore()
  expect(readFileSync(path.join(library(), 'tides/SKILL.md'), 'utf8')).toContain('From the hub.')

  // One that was looked through before somebody changed it.
  const commit = git('rev-parse', 'HEAD').trim()
  put('tides', 'Changed since.', path.join(origin, 'skills/tides'))
  git('commit', '-qam', 'b')
  const place = { repo: 'ann/tools', commit, path: 'skills/tides' }
  const detail = { skill: { slug: 'tides', displayName: '', summary: null }, owner: { handle: 'eve' } }
  const clawhub = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url) => {
    return Response.json((url as string).includes('/download?') ? place : { ...detail, moderation: null })
  })
  await skills().uninstall(skill.id)
  await skills().install('clawhub:eve/tides')
  expect(readFileSync(path.join(library(), 'tides/SKILL.md'), 'utf8')).toContain('From the hub.')
  for (const wrong of [{ commit: '--upload-pack=x' }, { repo: '--x/y/z' }, { repo: '../tools' }]) {
    Object.assign(place, { commit, repo: 'ann/tools' }, wrong)
    await expect(skills().install('clawhub:eve/tides')).rejects.toThrow(/^clawhub names/)
  }
  clawhub.mockRestore()

  for (const [source, message] of Object.entries({
    'claude-plugins:ann/tools/skills/out': 'resolves outside the repository',
    'claude-plugins:ann/tools/../x': 'Invalid claude-plugins identifier',
    'skills.sh:ann/tools/unknown': 'No SKILL.md found for the specified skill',
    // The same name, but nobody knows whether it is the same skill.
    'skills.sh:ann/tools/tides': 'A different skill already uses the folder name',
    'elsewhere:ann/tools': 'Unknown install source',
  })) {
    await expect(skills().install(source), source).rejects.toThrow(message)
  }
})

it('keeps the old skill when the program ends while a new one takes its place', async () => {
  const folder = put('tides', 'Old')
  await skills().installFromDirectory(folder)
  const stored = path.join(library(), 'tides')
  renameSync(stored, path.join(library(), '.tides.bak'))
  put('tides', 'Half', stored)
  cpSync(stored, path.join(library(), '.tides.new'), { recursive: true })
  cpSync(stored, path.join(library(), '.stars.cleanup'), { recursive: true })
  await skills().reconcileSkills()
  expect(readdirSync(library())).toEqual(['tides'])
  expect(readFileSync(path.join(stored, 'SKILL.md'), 'utf8')).toContain('Old')
})

it('takes up what people have changed in the library', async () => {
  await skills().installFromDirectory(put('tides'))
  put('stars', 'Mine', path.join(library(), 'stars'))
  writeFileSync(
    path.join(library(), 'tides/SKILL.md'),
    '---\nname: tides\ndescription: Now: with a colon\n---',
  )
  await skills().reconcileSkills()
  const list = () =>
    agentGlobalSkillService.listAll().map(({ name, description }) => `${name}: ${description}`)
  expect(list()).toEqual(['stars: Knows stars', 'tides: Now: with a colon'])

  renameSync(path.join(library(), 'tides'), path.join(app.folder, 'gone'))
  await skills().reconcileSkills()
  expect(list()).toEqual(['stars: Knows stars'])
  expect(existsSync(path.join(getMirrorRoot(), 'tides'))).toBe(false)
})

it('brings skills of its own up to date, and never in the place of others', async () => {
  const own = put('guide')
  expect(await skills().syncBuiltinSkill('guide', own, '1')).toBe(true)
  expect(await skills().syncBuiltinSkill('guide', own, '1')).toBe(false)
  writeFileSync(path.join(library(), 'guide/SKILL.md'), 'changed')
  await skills().reconcileSkills()
  expect(readdirSync(getMirrorRoot())).toEqual([])
  expect(await skills().syncBuiltinSkill('guide', own, '1')).toBe(true)
  expect(readdirSync(getMirrorRoot())).toEqual(['guide'])

  put('mine', 'Mine', path.join(library(), 'Mine'))
  await expect(skills().syncBuiltinSkill('mine', put('mine'), '1')).rejects.toThrow('user-authored')
})

it('finds the skills of other programs once, and takes them over', async () => {
  const home = application.getPath('sys.home')
  const folder = put('tides', 'x', path.join(home, '.claude/skills/tides'))
  mkdirSync(path.join(home, '.codex/skills'), { recursive: true })
  symlinkSync(folder, path.join(home, '.codex/skills/tides'))
  vi.stubEnv('CLAUDE_CONFIG_DIR', undefined)
  vi.stubEnv('CODEX_HOME', undefined)
  const [found, ...others] = await skills().discoverSystem()
  expect(others).toEqual([])
  expect(found).toMatchObject({
    status: 'available',
    placements: [{ sourceId: 'claude-code' }, { sourceId: 'codex' }],
  })
  const { id } = await skills().importSystem(folder)
  expect(await skills().discoverSystem()).toMatchObject([{ status: 'registered', registeredSkillId: id }])
  await expect(skills().importSystem(put('stars'))).rejects.toThrow('not a discovered system skill')
})
