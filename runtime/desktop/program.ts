import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'

import type { ProgramEntry } from '../types'
import { askProgram } from './askProgram'
import { windowsProgram } from './windowsProgram'

let known: ProgramEntry | null = null

/** How the desktop knows this program; null until it was told. Notifications and key grabs go by the same name. */
export const programEntry = (): ProgramEntry | null => known

/**
 * Tells the system of this program, so that it brings the links of the program's scheme to it. False: this system
 * learns it only from an installed program.
 */
export async function registerProgram(entry: ProgramEntry): Promise<boolean> {
  if (process.platform === 'linux') await registerOnLinux(entry)
  else if (process.platform === 'win32') await registerOnWindows(entry)
  else return false
  return true
}

const shareFolder = () => process.env.XDG_DATA_HOME || path.join(os.homedir(), '.local/share')
const configFolder = () => process.env.XDG_CONFIG_HOME || path.join(os.homedir(), '.config')

async function registerOnLinux(entry: ProgramEntry): Promise<void> {
  const { id, name, icon, isInMenu, scheme, windowClass, launcher, command } = entry
  const folder = path.join(shareFolder(), 'applications')
  const type = `x-scheme-handler/${scheme}`
  const file = path.join(folder, `${id}.desktop`)
  // An installed program keeps its entry as long as it is there: started for a link, it hands that to whoever runs.
  const [, other] = /^Exec=(\S+)/m.exec(await readFile(file, 'utf8').catch(() => '')) ?? []
  if (!isInMenu && other && other !== launcher && existsSync(other)) return void (known = entry)
  // Some openers split the command at blanks, whatever the quotes: a script takes all that may hold any.
  const isDirect = command.length === 1 && isPlain(command[0]!)
  const desktopFile = [
    '[Desktop Entry]',
    `Name=${name}`,
    `Exec=${quoteForExec(isDirect ? command[0]! : launcher)} %U`,
    ...(icon ? [`Icon=${icon}`] : []),
    'Terminal=false',
    'Type=Application',
    `MimeType=${type};`,
    `StartupWMClass=${windowClass}`,
    ...(isInMenu ? ['Categories=Utility;'] : ['NoDisplay=true']),
    '',
  ].join('\n')
  const script = `#!/bin/sh\nexec ${command.map(quoteForShell).join(' ')} "$@"\n`

  const isNew = [
    !isDirect && (await writeIfNew(launcher, script, 0o755)),
    await writeIfNew(file, desktopFile),
  ].includes(true)
  known = entry
  const defaults = await readFile(path.join(configFolder(), 'mimeapps.list'), 'utf8').catch(() => '')
  if (!isNew && defaults.split('\n').includes(`${type}=${id}.desktop`)) return
  await mkdir(configFolder(), { recursive: true }) // The second writes there, and makes no folder.
  // Either of them is enough for most desktops, and small ones may lack the first.
  const told = await Promise.allSettled([
    askProgram('update-desktop-database', [folder]),
    askProgram('xdg-mime', ['default', `${id}.desktop`, type]),
  ])
  if (told.every(({ status }) => status === 'rejected')) throw (told[1] as PromiseRejectedResult).reason
}

/** Whether anything had to be written. */
async function writeIfNew(file: string, text: string, mode = 0o644): Promise<boolean> {
  if ((await readFile(file, 'utf8').catch(() => null)) === text) return false
  await mkdir(path.dirname(file), { recursive: true })
  await writeFile(file, text, { mode })
  return true
}

const quoteForShell = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`

const isPlain = (file: string): boolean => /^[\w./@+:,=-]+$/.test(file)

/** Left alone where it can be: simple openers take quotes for a part of the name. */
function quoteForExec(file: string): string {
  // The file is unescaped once as a text and once as a command; a lone "%" would begin a placeholder.
  const escaped = file
    .replaceAll(/["`$\\]/g, String.raw`\$&`)
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')
  return isPlain(file) ? file : `"${escaped}"`
}

async function registerOnWindows({ name, scheme, command }: ProgramEntry): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const open = `${command.map((part) => `"${part}"`).join(' ')} "%1"`
  const values = [
    [key, '/ve', '/d', `URL:${name}`],
    [key, '/v', 'URL Protocol', '/d', ''],
    [`${key}\\shell\\open\\command`, '/ve', '/d', open],
  ]
  for (const value of values) await askProgram(windowsProgram('reg.exe'), ['add', ...value, '/f'])
}
