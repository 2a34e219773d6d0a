import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { desktop } from './desktop'
import { matching } from './displays'

let folder: string

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'desktop-test-'))
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

const write = (file: string, text = '') => {
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, text)
  return file
}

describe.runIf(process.platform === 'linux')('trash', () => {
  it('keeps two files of one name apart and remembers where each came from', async () => {
    vi.stubEnv('XDG_DATA_HOME', path.join(folder, 'share'))
    const first = write(path.join(folder, 'a b/notes.md'), 'first')
    const second = write(path.join(folder, 'ö/notes.md'), 'second')
    await Promise.all([desktop.trashItem(first), desktop.trashItem(second)])

    const trash = path.join(folder, 'share/Trash')
    const texts = readdirSync(path.join(trash, 'info')).map((info) => {
      const name = info.replace(/\.trashinfo$/, '')
      const origin = /^\[Trash Info\]\nPath=(.*)\nDeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\n$/.exec(
        readFileSync(path.join(trash, 'info', info), 'utf8'),
      )
      return [decodeURIComponent(origin?.[1] ?? ''), readFileSync(path.join(trash, 'files', name), 'utf8')]
    })
    expect(new Map(texts as [string, string][])).toEqual(
      new Map([
        [first, 'first'],
        [second, 'second'],
      ]),
    )
    expect(existsSync(first) || existsSync(second)).toBe(false)
  })

  it('uses a trash on the same disk for things on another one', async () => {
    const disk = mkdtempSync('/dev/shm/desktop-test-')
    const trash = `/dev/shm/.Trash-${process.getuid!()}`
    const wasThere = existsSync(trash)
    try {
      vi.stubEnv('XDG_DATA_HOME', path.join(folder, 'share'))
      const file = write(path.join(disk, 'far.txt'))
      await desktop.trashItem(file)
      const [info = ''] = readdirSync(path.join(trash, 'info')).filter((name) => name.startsWith('far'))
      expect(readFileSync(path.join(trash, 'info', info), 'utf8')).toContain(
        `Path=${path.basename(disk)}/far.txt\n`,
      )
      rmSync(path.join(trash, 'info', info))
      rmSync(path.join(trash, 'files', info.replace('.trashinfo', '')))
    } finally {
      rmSync(disk, { recursive: true })
      if (!wasThere) rmSync(trash, { recursive: true, force: true })
    }
  })

  it('says when there is nothing to move', async () => {
    await expect(desktop.trashItem(path.join(folder, 'nothing'))).rejects.toThrow('ENOENT')
  })
})

it.runIf(process.platform === 'linux')(
  'hands an address to the system as it stands, once for a double click, and reports refusals',
  async () => {
    // A program that runs for some seconds counts as started; here none pass.
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    const opener = write(
      path.join(folder, 'xdg-open'),
      `#!/bin/sh\nprintf '%s' "$*" >> "${folder}/opened"\nexit $CODE\n`,
    )
    chmodSync(opener, 0o755)
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    vi.stubEnv('CODE', '0')
    const url = `https://example.com/?a=$(touch ${folder}/owned)&b=';"\`id\``
    await Promise.all([desktop.openExternal(url), desktop.openExternal(url)])
    expect(readFileSync(path.join(folder, 'opened'), 'utf8')).toBe(url)
    expect(existsSync(path.join(folder, 'owned'))).toBe(false)
    vi.stubEnv('CODE', '3')
    await expect(desktop.openExternal('https://example.com')).rejects.toThrow(
      'no program is installed for it',
    )
  },
)

it('finds the display that holds most of a window, else the nearest', () => {
  const display = (id: string, x: number) => {
    const bounds = { x, y: 0, width: 1000, height: 800 }
    return { id, bounds, workArea: bounds, scaleFactor: 1, isPrimary: false }
  }
  const all = [display('left', 0), display('right', 1000)]
  const on = (x: number, y = 0) => matching(all, { x, y, width: 400, height: 300 }).id
  expect([on(700), on(900), on(-5000), on(5000), on(1500, 4000)]).toEqual([
    'left',
    'right',
    'left',
    'right',
    'right',
  ])
})
