import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, it, onTestFinished } from 'vitest'

import {
  assertAgentStoragePath,
  createAgentDataDirectory,
  ensureAgentDataDirectory,
  removeAgentDataDirectory,
} from './dataDirectory'

function testFolders() {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-agents-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const root = path.join(folder, 'Agents')
  const outside = path.join(folder, 'outside')
  for (const made of [root, outside]) mkdirSync(made)
  writeFileSync(path.join(outside, 'letters.txt'), 'Dear Ann')
  return { root, outside }
}

it('makes the folder of an agent once, keeps what is written in it, and removes it whole', async () => {
  const { root } = testFolders()
  const folder = await createAgentDataDirectory(root, 'ada')
  expect(readdirSync(folder).toSorted()).toEqual(['SOUL.md', 'USER.md', 'memory'])
  await expect(createAgentDataDirectory(root, 'ada')).rejects.toThrow('already exists')
  writeFileSync(path.join(folder, 'SOUL.md'), 'Be kind')
  await ensureAgentDataDirectory(root, 'ada')
  expect(readFileSync(path.join(folder, 'SOUL.md'), 'utf8')).toBe('Be kind')
  await removeAgentDataDirectory(root, 'ada')
  await removeAgentDataDirectory(root, 'ada')
  expect(readdirSync(root)).toEqual([])
})

it('never leaves its root', async () => {
  const { root, outside } = testFolders()
  symlinkSync(outside, path.join(root, 'ada'))
  await expect(ensureAgentDataDirectory(root, 'ada')).rejects.toThrow('contains a symbolic link')
  await expect(removeAgentDataDirectory(root, 'ada')).rejects.toThrow('contains a symbolic link')
  await expect(removeAgentDataDirectory(root, '')).rejects.toThrow('Refusing')
  await expect(removeAgentDataDirectory(root, '../outside')).rejects.toThrow('escapes its root')
  await expect(assertAgentStoragePath(root, `${root}-2`)).rejects.toThrow('escapes its root')
  expect(readdirSync(outside)).toEqual(['letters.txt'])

  const folder = await createAgentDataDirectory(root, 'bob')
  rmSync(path.join(folder, 'USER.md'))
  mkdirSync(path.join(folder, 'USER.md'))
  await expect(ensureAgentDataDirectory(root, 'bob')).rejects.toThrow('must be a real file')
})
