import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { findBrowser } from './findBrowser'
import { reachableProfile, toBrowserCommand } from './shutIn'

let home: string
beforeEach(() => {
  home = mkdtempSync(path.join(os.tmpdir(), 'shut-in-'))
  vi.stubEnv('HOME', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

const SNAP = '/snap/bin/chromium'
const put = (file: string, content: string) => {
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, content, { mode: 0o755 })
}

describe.runIf(process.platform === 'linux')('a browser that sees no hidden folders', () => {
  it('keeps its profile where it can, and loses nothing as browsers change', () => {
    const profile = path.join(home, '.config/program/Browser')
    put(path.join(profile, 'Cookies'), 'mine')
    expect(reachableProfile('/usr/bin/chromium', profile)).toBe(profile)
    const programs = [SNAP, SNAP, '/var/lib/flatpak/exports/bin/org.chromium.Chromium', '/usr/bin/chromium']
    const places = programs.map((program) => {
      const place = reachableProfile(program, profile)
      expect(readFileSync(path.join(place, 'Cookies'), 'utf8')).toBe('mine')
      return path.relative(home, place).replace(/[\da-f]{16}$/, '#')
    })
    const snap = 'snap/chromium/common/profile-#'
    const flatpak = '.var/app/org.chromium.Chromium/data/profile-#'
    expect(places).toEqual([snap, snap, flatpak, flatpak])
    const inside = path.join(profile, 'Partitions/one')
    expect(reachableProfile(programs[2]!, inside)).toMatch(/data\/profile-\w+\/Partitions\/one$/)
  })

  it('begins anew after a reset, which removes the link alone, and when the other end is gone', () => {
    const profile = path.join(home, '.config/Browser')
    const place = reachableProfile(SNAP, profile)
    put(path.join(place, 'Cookies'), 'old')
    rmSync(profile)
    expect(reachableProfile(SNAP, profile)).toBe(place)
    expect(existsSync(path.join(place, 'Cookies'))).toBe(false)
    rmSync(path.join(home, 'snap'), { recursive: true })
    expect(reachableProfile('/usr/bin/chromium', profile)).toBe(profile)
  })

  it('is spoken with through pipes, which end with it', async () => {
    const script = 'readlink /proc/self/fd/3 /proc/self/fd/4 >&4; head -n 1 <&3 >&4'
    put(path.join(home, SNAP), `#!/bin/sh\n${script}\n`)
    const child = spawn(...toBrowserCommand(path.join(home, SNAP), []), {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    })
    const [, , , input, output] = child.stdio
    ;(input as NodeJS.WritableStream).write('hello\n')
    expect(await text(output as NodeJS.ReadableStream)).toMatch(/^pipe:.*\npipe:.*\nhello\n$/)
    ;(input as NodeJS.WritableStream).end()
  })

  it('is taken only where there is no other', () => {
    put(path.join(home, 'bin/chromium-browser'), `#!/bin/sh\nexec ${SNAP} "$@"\n`)
    const flatpak = path.join(home, '.local/share/flatpak/exports/bin/com.google.Chrome')
    put(flatpak, '#!/bin/sh\n')
    vi.stubEnv('PATH', path.join(home, 'bin'))
    vi.stubEnv('VORELITH_BROWSER', '')
    expect(findBrowser()).toMatch(/snap|flatpak/)
    put(path.join(home, 'bin/google-chrome'), '#!/bin/sh\n')
    expect(findBrowser()).toBe(path.join(home, 'bin/google-chrome'))
  })
})
