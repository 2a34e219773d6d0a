import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setProgramPatience } from '@runtime/desktop/askProgram'
import { lacks } from '@runtime/fixtures/lacks'
import { expect, it, onTestFinished } from 'vitest'

import { isLinux } from '@main/core/platform'
import { PATIENCE_MS } from '@tests/support/patienceMs'
import { testApp } from '@tests/support/testApp'

import { findRepositoryTraps } from './repositoryTraps'

const withGit = it.skipIf(lacks('git'))

withGit('finds what a repository makes git run or read, also where a submodule does', async () => {
  await using app = await testApp({ services: {} })
  const root = app.folder
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], {
      cwd: path.join(root, folder),
      stdio: 'pipe',
    })
  const create = (folder: string) => {
    mkdirSync(path.join(root, folder), { recursive: true })
    git(folder, 'init', '-q')
    git(folder, 'commit', '-q', '--allow-empty', '-m', 'First')
  }
  const find = (folder: string) => findRepositoryTraps(path.join(root, folder))
  const elsewhere = ['files or a history elsewhere']
  const secret = path.join(root, 'secret')
  writeFileSync(secret, 'secret')

  for (const folder of ['source', 'mine']) create(folder)
  git('mine', '-c', 'protocol.file.allow=always', 'submodule', 'add', path.join(root, 'source'), 'part')
  create('mine/part/piece')
  git('mine/part', 'add', 'piece')
  git('mine', 'worktree', 'add', '../second')
  mkdirSync(path.join(root, 'mine/deep'))
  for (const folder of ['mine', 'mine/part', 'mine/deep', 'second', '.'])
    expect(await find(folder)).toEqual([])
  git('mine/part/piece', 'config', 'core.fsmonitor', 'touch x; false')
  for (const folder of ['mine', 'mine/deep']) expect(await find(folder)).toEqual(['core.fsmonitor'])

  create('moved')
  git('moved', 'config', 'core.worktree', '../../mine')
  expect(await find('moved')).toEqual(elsewhere)
  create('shared')
  writeFileSync(path.join(root, 'shared/.git/commondir'), '../../mine/.git')
  expect(await find('shared')).toEqual(elsewhere)
  for (const folder of ['pointed', 'linked']) mkdirSync(path.join(root, folder))
  writeFileSync(path.join(root, 'pointed/.git'), 'gitdir: ../mine/.git\n')
  symlinkSync('../mine/.git', path.join(root, 'linked/.git'))
  for (const folder of ['pointed', 'linked']) expect(await find(folder)).toEqual(elsewhere)

  const partial = { 'remote.origin.promisor': 'true', 'remote.origin.url': 'https://example.com/a' }
  const cases: [settings: Record<string, string>, found: string[]][] = [
    [{ 'merge.a.driver': 'touch x' }, ['merge.a.driver']],
    [{ 'merge.ours.driver': 'true' }, []],
    [{ 'lfs.extension.a.clean': 'touch x' }, ['lfs.extension.a.clean']],
    [{ 'diff.a\u2028b.command': 'touch x' }, ['diff.a\u2028b.command']],
    [{ 'blame.ignoreRevsFile': secret }, elsewhere],
    [{ 'blame.ignoreRevsFile': '.git-blame-ignore-revs' }, []],
    [{ 'include.path': '../../secret' }, elsewhere],
    [{ 'include.path': '../.gitconfig' }, []],
    [{ 'core.sshCommand': 'ssh -i key' }, []],
    [partial, []],
    [{ ...partial, 'core.sshCommand': 'touch x' }, ['core.sshcommand']],
    [{ ...partial, 'http.cookieFile': secret }, ['http.cookiefile']],
    [{ ...partial, 'remote.origin.url': '../source' }, ['remote.origin.promisor']],
    [{ 'extensions.partialClone': 'ext::touch x' }, ['extensions.partialclone']],
  ]
  const found: typeof cases = []
  for (const [index, [settings]] of cases.entries()) {
    create(`set${index}`)
    for (const file of ['.gitconfig', '.git-blame-ignore-revs'])
      writeFileSync(path.join(root, `set${index}`, file), '')
    for (const [name, value] of Object.entries(settings)) git(`set${index}`, 'config', name, value)
    found.push([settings, await find(`set${index}`)])
  }
  expect(found).toEqual(cases)

  create('hooked')
  writeFileSync(path.join(root, 'hooked/.git/hooks/post-index-change'), '')
  expect(await find('hooked')).toEqual(['hooks/post-index-change'])
  for (const name of ['HEAD.txt', 'refs/heads/key', 'logs/refs/key', 'info/attributes']) {
    create('linking')
    const link = path.join(root, 'linking/.git', name)
    rmSync(link, { force: true })
    symlinkSync(secret, link)
    expect(await find('linking'), name).toEqual(elsewhere)
    rmSync(path.join(root, 'linking'), { recursive: true })
  }
  if (isLinux) {
    // Other systems have no such names.
    create('strange')
    const add =
      'name=$(printf "a\\377"); git init -q "$name"; git -C "$name" -c user.name=a -c user.email=a@b commit'
    execFileSync('sh', ['-c', `${add} -q --allow-empty -m First; git add "$name"`], {
      cwd: path.join(root, 'strange'),
      stdio: 'pipe',
    })
    expect(await find('strange')).toEqual(elsewhere)
  }
  create('borrowing')
  writeFileSync(path.join(root, 'borrowing/.git/objects/info/alternates'), '../../lent\n')
  expect(await find('borrowing')).toEqual(elsewhere)
})

it.skipIf(lacks('git') || lacks('mkfifo'))('trusts no repository that git needs long to read', async () => {
  await using app = await testApp({ services: {} })
  const run = (program: string, ...args: string[]) => execFileSync(program, args, { cwd: app.folder })
  run('git', 'init', '-q')
  // Nobody ever writes into it.
  run('mkfifo', '.git/pipe')
  run('git', 'config', 'include.path', 'pipe')
  setProgramPatience(100)
  onTestFinished(() => setProgramPatience(PATIENCE_MS))
  expect(await findRepositoryTraps(app.folder)).toEqual(['files or a history elsewhere'])
})
