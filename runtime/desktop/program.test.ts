import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { afterAll, expect, it, vi } from 'vitest'

import { lacks } from '../fixtures/lacks'
import { desktop } from './desktop'

const home = mkdtempSync(path.join(os.tmpdir(), 'program-test-'))

afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})

it.skipIf(['xdg-open', 'xdg-mime', 'gio'].some(lacks))(
  'starts for links, which arrive as they were sent',
  async () => {
    vi.stubEnv('HOME', home)
    for (const name of ['XDG_DATA_HOME', 'XDG_CONFIG_HOME', 'XDG_CURRENT_DESKTOP'])
      vi.stubEnv(name, undefined)
    vi.stubEnv('DISPLAY', ':nowhere') // The simple opener looks for programs only where it believes in a screen.
    const heard = path.join(home, "what it's told")
    await desktop.registerProgram({
      id: 'org.example.Test',
      name: 'Test',
      scheme: 'runtime-test',
      windowClass: 'test',
      command: ['/bin/sh', '-c', 'printf "%s|" "$@" > "$0"', heard],
      launcher: path.join(home, 'bin/launch'),
    })
    const link = 'runtime-test://do/it?a=$(id)&b=%20;c'
    for (const opener of [['xdg-open'], ['gio', 'open']]) {
      spawnSync(opener[0]!, [...opener.slice(1), link])
      await vi.waitFor(() => expect(existsSync(heard) && readFileSync(heard, 'utf8')).toBe(`${link}|`))
      rmSync(heard)
    }
  },
)
