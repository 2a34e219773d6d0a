import { execFile, spawn } from 'node:child_process'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'

import type { Desktop } from '../types'
import { connectDBus } from './dbus'
import { notify } from './notify'
import { registerProgram } from './program'
import { moveToTrash } from './trash'
import { powerShellProgram, windowsProgram } from './windowsProgram'

const STARTED_MS = 3000

export const desktop: Desktop = {
  registerProgram,
  notify,

  openExternal: (url) => once(`open ${url}`, () => openWithSystem(url)),

  openPath: (file) => once(`open ${file}`, async () => openWithSystem(await existing(file))),

  showItemInFolder: (file) =>
    once(`show ${file}`, async () => {
      const item = await existing(file)
      if (process.platform === 'darwin') await run('open', ['-R', item])
      else if (process.platform === 'win32') await showInExplorer(item)
      else await showInFileManager(item)
    }),

  async trashItem(file) {
    const item = await existing(file)
    if (process.platform === 'darwin') await run('osascript', ['-l', 'JavaScript', '-e', MAC_TRASH, item])
    else if (process.platform === 'win32') await trashOnWindows(item)
    else await moveToTrash(item)
  },
}

const DOUBLE_CLICK_MS = 700
const lately = new Map<string, Promise<void>>()

/** Many people double-click on links and buttons, and want one window for it. */
function once(what: string, open: () => Promise<void>): Promise<void> {
  const firstClick = lately.get(what)
  if (firstClick) return firstClick
  const opening = open()
  lately.set(what, opening)
  setTimeout(() => lately.delete(what), DOUBLE_CLICK_MS).unref()
  return opening
}

async function openWithSystem(target: string): Promise<void> {
  if (process.platform === 'darwin') await run('open', [target])
  else if (process.platform === 'win32') await runPowerShell('Start-Process -FilePath $env:TARGET', target)
  else await start('xdg-open', [target])
}

/** A clear failure before any program of the system is asked; a whole path is never taken for an option. */
async function existing(file: string): Promise<string> {
  const whole = path.resolve(file)
  await lstat(whole)
  return whole
}

const NO_PROGRAM = ['ENOPROGRAM', 'no program is installed for it'] as const
const NO_TRASH = ['ENOTRASH', 'there is no trash on this disk'] as const

/** Without the address, which may hold secrets. */
const XDG_OPEN_FAILURES: Record<number, readonly [code: string, message: string]> = {
  2: ['ENOENT', 'it does not exist'],
  3: NO_PROGRAM,
  4: ['ENOTOPENED', 'the program for it could not be started'],
}

const failure = ([code, message]: readonly [string, string], cause?: Error): Error =>
  Object.assign(new Error(message, { cause }), { code })

/**
 * Some openers stay for as long as the program they started, and that program inherits their outputs: so it gets
 * none, and an opener that still runs after a while has done its work.
 */
function start(program: string, args: string[]): Promise<void> {
  const child = spawn(program, args, { detached: true, stdio: 'ignore' })
  child.unref()
  return new Promise((resolve, reject) => {
    const started = setTimeout(resolve, STARTED_MS)
    child.on('error', (error) => reject(failure(NO_PROGRAM, error)))
    child.on('exit', (code) => {
      clearTimeout(started)
      if (code === 0) return resolve()
      const known = XDG_OPEN_FAILURES[code ?? 0]
      reject(known ? failure(known) : new Error(`${program} ended with code ${code}`))
    })
  })
}

const run = promisify(execFile)

async function trashOnWindows(item: string): Promise<void> {
  try {
    await runPowerShell(WINDOWS_TRASH, item)
  } catch (error) {
    throw (error as { code?: unknown }).code === NO_TRASH_CODE ? failure(NO_TRASH, error as Error) : error
  }
}

/** The target travels in the environment, where nothing reads it a second time. */
async function runPowerShell(script: string, target: string): Promise<void> {
  const command = `$ErrorActionPreference = 'Stop'; ${script}`
  await run(powerShellProgram(), ['-NoProfile', '-NonInteractive', '-Command', command], {
    env: { ...process.env, TARGET: target },
    windowsHide: true,
  })
}

/** Its file managers ask for one address; without any, the folder itself opens. */
async function showInFileManager(item: string): Promise<void> {
  const bus = await connectDBus()
  const manager = {
    destination: 'org.freedesktop.FileManager1',
    path: '/org/freedesktop/FileManager1',
    interface: 'org.freedesktop.FileManager1',
    member: 'ShowItems',
  }
  try {
    if (!bus) throw new Error('No session bus')
    await bus.call(manager, 'ass', [[pathToFileURL(item).href], ''])
  } catch {
    await start('xdg-open', [path.dirname(item)]) // No file manager that can select things.
  }
}

/** Explorer reads its command line in a way of its own and always ends with code 1. */
function showInExplorer(item: string): Promise<void> {
  const child = spawn(windowsProgram('..\\explorer.exe'), [`/select,"${item}"`], {
    windowsVerbatimArguments: true,
    stdio: 'ignore',
  })
  return new Promise((resolve, reject) => child.on('error', reject).on('exit', () => resolve()))
}

const MAC_TRASH = `
function run([path]) {
  ObjC.import('Foundation')
  const error = $()
  const files = $.NSFileManager.defaultManager
  const done = files.trashItemAtURLResultingItemURLError($.NSURL.fileURLWithPath(path), null, error)
  if (!done) throw new Error(ObjC.unwrap(error.localizedDescription))
}`

const NO_TRASH_CODE = 3

/** What lies on the network or on a memory stick would be gone for good. */
const WINDOWS_TRASH = `
$root = [IO.Path]::GetPathRoot($env:TARGET)
$hasTrash = $root -match '^\\w:' -and [IO.DriveInfo]::new($root).DriveType -eq 'Fixed'
if (-not $hasTrash) { exit ${NO_TRASH_CODE} }
Add-Type -AssemblyName Microsoft.VisualBasic
$kind = if (Test-Path -LiteralPath $env:TARGET -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' }
[Microsoft.VisualBasic.FileIO.FileSystem]::$kind($env:TARGET, 'OnlyErrorDialogs', 'SendToRecycleBin')`
