import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { application } from '@main/core/application'
import { testApp } from '@tests/support/testApp'

import { prepareClaudeCodeWorkspaceDirectory } from './workspaceDirectory'

it('makes folders of its own, and nowhere else', async () => {
  const app = await testApp({ services: {} })
  const root = application.getPath('feature.agents.system_workspaces')
  mkdirSync(root, { recursive: true })
  writeFileSync(path.join(app.folder, 'file'), '')
  symlinkSync(app.folder, path.join(root, 'way-out'))
  const outcomes: Record<string, string> = {}
  for (const [type, folder] of [
    ['system', path.join(root, 'today/a')],
    ['system', root],
    ['system', path.join(root, '../a')],
    ['system', path.join(root, 'way-out/a')],
    ['user', app.folder],
    ['user', path.join(app.folder, 'a')],
    ['user', path.join(app.folder, 'file')],
  ] as const) {
    const workspace = { type, path: folder } as never
    const prepared = prepareClaudeCodeWorkspaceDirectory({ workspace })
    outcomes[`${type} ${path.relative(app.folder, folder)}`] = await prepared.then(
      () => 'is ready',
      (error: Error) => error.message.replace(/: .*/, ''),
    )
  }
  const at = path.relative(app.folder, root)
  const outside = 'System workspace path is outside the managed workspace root'
  expect(outcomes).toEqual({
    [`system ${at}/today/a`]: 'is ready',
    [`system ${at}`]: outside,
    [`system ${path.dirname(at)}/a`]: outside,
    [`system ${at}/way-out/a`]: 'The folder of this session cannot be opened',
    'user ': 'is ready',
    'user a': 'The folder of this session no longer exists',
    'user file': 'This session needs a folder, but here is a file',
  })
  expect(existsSync(path.join(app.folder, 'a'))).toBe(false)
  await app.stop()
})
