import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { findExecutable, findExecutableInEnv, findViaMise } from './executables'
import { findGitBash } from './gitBash'
import { expandWindowsEnvVars, getWindowsEnvironment } from './windowsEnvironment'

// Everything but Windows itself, whose programs are played by scripts.
vi.mock('../../core/platform', async (load) => ({ ...(await load<object>()), isWin: true }))

let app: TestApp<Record<never, never>>
beforeEach(async () => {
  app = await testApp({ services: {} })
  vi.stubEnv('SystemRoot', app.folder)
  putInterpreter()
  for (const name of ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA', 'CLAUDE_CODE_GIT_BASH_PATH']) {
    vi.stubEnv(name, undefined)
  }
})
afterEach(async () => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  await app.stop()
})

/** Plays the command interpreter: a shell that can read such a line, too. */
function putInterpreter(): void {
  put('System32/cmd.exe', `cd ${app.folder}; eval "$(printf %s "$6" | sed 's/^.\\(.*\\).$/\\1/; s/ & /; /')"`)
  put('System32/chcp.com', `echo "$1" > ${app.folder}/codePage`)
}

function put(name: string, script = ''): string {
  const file = path.join(app.folder, name)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, `#!/bin/sh\n${script}`, { mode: 0o755 })
  return file
}

describe.skipIf(process.platform === 'win32')('on Windows the program', () => {
  it('takes the search path from the registry, whole and under each of its names', async () => {
    const answer = String.raw`'    Path    REG_EXPAND_SZ    %UserProfile%\bin '`
    put('System32/reg.exe', `case "$2" in HKCU*) printf %s ${answer} ;; *) exit 1 ;; esac`)
    const env = { Path: 'old', PATH: 'older', USERPROFILE: 'C:\\Ann' }
    expect(await getWindowsEnvironment(env)).toEqual({ ...env, Path: 'C:\\Ann\\bin', PATH: 'C:\\Ann\\bin' })
    expect(readFileSync(path.join(app.folder, 'codePage'), 'utf8')).toBe('65001\n')
    put('System32/reg.exe', 'exit 1')
    expect(await getWindowsEnvironment(env)).toEqual(env)
    expect(expandWindowsEnvVars('%a%;%no%;50%', { A: '1' })).toBe('1;%no%;50%')
  })

  it('never runs what lies in the current folder, neither a program nor mise', async () => {
    const current = path.join(app.folder, 'Downloads')
    vi.spyOn(process, 'cwd').mockReturnValue(current)
    const [planted, tool] = [put('Downloads/x/tool.exe'), put('tools/tool.exe')]
    put('Downloads/mise.exe', 'echo "$0"')
    const mise = put('mise/mise.EXE', `echo ${tool}`)
    put(
      'System32/where.exe',
      `[ "$1" = mise ] && printf '${app.folder}/Downloads/mise.exe\\n${mise}\\n' || printf '${planted}\\n/a/tool.txt\\n${tool}\\n'`,
    )
    expect(await findExecutable('tool')).toBe(tool)
    expect(await findViaMise('tool', {})).toBe(tool)
    expect(await findViaMise('tool & del', {})).toBeUndefined()
    put('System32/where.exe', 'exit 1')
    expect([await findExecutable('tool'), await findViaMise('tool', {})]).toEqual([undefined, undefined])
  })

  it('takes no link to the store for a program', async () => {
    const python = path.join(app.folder, 'python.exe')
    symlinkSync('/WindowsApps/AppInstallerPythonRedirector.exe', python)
    put('System32/where.exe', `echo ${python}`)
    expect(await findExecutable('python')).toBeUndefined()
  })

  it('finds Git Bash by the configured path, by Git, or in the usual places', async () => {
    put('System32/where.exe', 'exit 1')
    put('System32/reg.exe', 'exit 1')
    expect(await findGitBash()).toBeUndefined()
    const git = put('Programs/Git/cmd/git.exe')
    vi.stubEnv('ProgramFiles', path.join(app.folder, 'Programs'))
    const beside = put('Programs/Git/usr/bin/bash.exe')
    expect(await findGitBash(put('other/sh.exe'))).toBe(beside)
    const own = put('other/BASH.EXE')
    expect(await findGitBash(own)).toBe(own)
    expect(await findExecutableInEnv('git')).toBe(git)
  })
})
