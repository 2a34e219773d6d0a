import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { text } from 'node:stream/consumers'

import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { application } from '../../core/application'
import { getBinaryShimsDir } from './binaries'
import { toCommand } from './commandInterpreter'
import { findCommandInShellEnv, findExecutableInEnv } from './executables'
import { dedupePathSegments, mergeBinaryExecutionEnv } from './searchPath'
import { getRawShellEnv, getShellEnv, refreshShellEnv, SHELL_ENV_TIMEOUT_MS } from './shellEnvironment'
import { crossPlatformSpawn } from './spawn'

let app: TestApp<Record<never, never>>
beforeEach(async () => {
  app = await testApp({ services: {} })
})
afterEach(async () => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  await app.stop()
})

/** A home folder with a profile for bash, which every machine for these tests has. */
function useProfile(profile: string): void {
  writeFileSync(path.join(app.folder, '.bash_profile'), profile)
  vi.stubEnv('HOME', app.folder)
  vi.stubEnv('SHELL', '/bin/bash')
}

describe.skipIf(process.platform === 'win32')("the user's shell", () => {
  it('is asked once, however much its profile has to say', async () => {
    const starts = path.join(app.folder, 'starts')
    useProfile(`
      echo "Welcome! MULTI=no"; echo x >> ${starts}; echo careful >&2
      export PATH="$PATH:/opt/mine:/opt/mine" MULTI=$'two\\nlines' EMPTY=
      trap 'echo goodbye; sleep 30' EXIT`)
    const [one, other] = await Promise.all([refreshShellEnv(), getShellEnv()])
    expect(one).toEqual(other)
    expect(one).not.toBe(other)
    expect(one).toMatchObject({ MULTI: 'two\nlines', EMPTY: '', MISE_YES: '1' })
    const folders = one.PATH!.split(':')
    expect(folders[0]).toBe(getBinaryShimsDir())
    expect(folders.indexOf('/opt/mine')).toBeLessThan(folders.indexOf(application.getPath('zentri.bin')))
    expect(folders).toHaveLength(new Set(folders).size)

    const raw = await getRawShellEnv()
    expect([raw.MISE_YES, raw.PATH!.endsWith(':/opt/mine:/opt/mine')]).toEqual([undefined, true])
    await refreshShellEnv()
    expect(readFileSync(starts, 'utf8')).toBe('x\nx\n')
  })

  it('is left behind when it hangs', async () => {
    useProfile('sleep 600')
    vi.stubEnv('FROM_US', 'yes')
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const env = refreshShellEnv()
    await vi.advanceTimersByTimeAsync(SHELL_ENV_TIMEOUT_MS)
    expect(await env).toMatchObject({ FROM_US: 'yes', MISE_YES: '1' })
  })

  it('never adds a proxy of ours to what it knows, and each answer has the one of the moment', async () => {
    vi.stubEnv('ZENTRI_STUDIO_INHERITED_PROXY', undefined)
    vi.resetModules() // As at a start: what the program began with is remembered.
    const { imposeChildProxy: impose } = await import('../network/childEnvironment')
    const shell = await import('./shellEnvironment')
    useProfile('export http_proxy=http://from.profile')
    vi.stubEnv('HTTPS_PROXY', 'http://from.start')
    impose({ HTTP_PROXY: 'http://ours' })
    const proxies = async () => {
      const { HTTP_PROXY, HTTPS_PROXY, http_proxy } = await shell.getRawShellEnv()
      return [HTTP_PROXY, HTTPS_PROXY, http_proxy]
    }
    expect(await proxies()).toEqual(['http://ours', undefined, undefined])
    impose({})
    expect(await proxies()).toEqual([undefined, undefined, undefined])
    impose(undefined)
    expect(await proxies()).toEqual([undefined, 'http://from.start', 'http://from.profile'])
    expect(process.env.HTTPS_PROXY).toBe('http://from.start')
  })
})

describe('programs', () => {
  const putProgram = (folder: string, name: string) => {
    const file = path.join(app.folder, folder, name)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, '#!/bin/sh\nprintf "%s|" "$@" "$MARK"', { mode: 0o755 })
    return file
  }

  it('are found on the search path, but never by a relative entry', async () => {
    const tool = putProgram('right', 'tool')
    mkdirSync(path.join(app.folder, 'wrong/tool'), { recursive: true })
    const PATH = ['.', 'node_modules/.bin', path.join(app.folder, 'wrong'), path.dirname(tool)].join(
      path.delimiter,
    )
    expect(await findCommandInShellEnv('tool', { PATH })).toBe(tool)
    expect(await findCommandInShellEnv('tsc', { PATH })).toBeUndefined()
    expect(await findCommandInShellEnv('../right/tool', { PATH })).toBeUndefined()
    expect(await findExecutableInEnv('no-such-program')).toBeUndefined()
  })

  it('get their arguments and environment as they are', async () => {
    const program = putProgram('bin', 'print')
    const args = ['a b', '"$HOME"', '%PATH%', '', "it's"]
    const child = crossPlatformSpawn(program, args, {
      env: { MARK: 'm' },
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    expect(await text(child.stdout!)).toBe([...args, 'm', ''].join('|'))
  })

  it('keep a search path without repetitions', () => {
    expect(dedupePathSegments(['/usr/bin', ' ', '/bin ', '/usr//bin', '/bin'])).toEqual(['/usr/bin', '/bin'])
    const shims = getBinaryShimsDir()
    expect(mergeBinaryExecutionEnv({ Path: `/a:${shims}` }, ['/b'])).toMatchObject({
      Path: `${shims}:/b:/a`,
      PATH: `${shims}:/b:/a`,
    })
  })
})

it('quotes what a Windows script is given, so that nothing in it is read as a command', () => {
  expect(toCommand('C:\\My Tools\\x.cmd', ['a b', 'say "hi" & del *', 'C:\\dir\\', '50%', ''])).toBe(
    '"C:\\My Tools\\x.cmd" "a b" "say ""hi"" & del *" "C:\\dir\\\\" "50%%cd:~,%" ""',
  )
  expect(() => toCommand('x.cmd', ['a\r\ndel *'])).toThrow('several lines')
  expect(() => toCommand('x.cmd', ['x'.repeat(8191)])).toThrow('length')
})
