import { createHash } from 'node:crypto'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'

/**
 * Browsers from Snap and Flatpak see neither hidden folders nor other programs' temporary ones. Undefined: the browser
 * is none of them; else the folder that it has to itself.
 */
function homeOf(program: string): string | undefined {
  const [, snap] = /\/snap\/bin\/([\w-]+)$/.exec(program) ?? []
  if (snap) return path.join(os.homedir(), 'snap', snap, 'common')
  const [, flatpak] = /\/flatpak\/exports\/bin\/([\w.-]+)$/.exec(program) ?? []
  return flatpak && path.join(os.homedir(), '.var/app', flatpak, 'data')
}

/** The profile by a path that the browser can use. Where it has to lie elsewhere, a link leads there. */
export function reachableProfile(program: string, profile: string): string {
  if (process.platform !== 'linux') return profile
  mkdirSync(path.dirname(profile), { recursive: true, mode: 0o700 })
  const usual = path.join(realpathSync(path.dirname(profile)), path.basename(profile))
  const found = existsSync(usual) ? realpathSync(usual) : undefined
  const home = homeOf(program)
  const isInReach = (folder: string) => !home || folder.startsWith(home + path.sep)
  if (found && isInReach(found)) return found
  if (!found) rmSync(usual, { force: true }) // A link may lead nowhere any more.
  if (!home || isInReach(usual)) return usual

  const place = path.join(home, `profile-${createHash('sha256').update(usual).digest('hex').slice(0, 16)}`)
  // Whoever has removed the link wanted to be rid of what it led to.
  rmSync(place, { recursive: true, force: true })
  mkdirSync(home, { recursive: true, mode: 0o700 })
  if (found) move(found, place)
  mkdirSync(place, { recursive: true, mode: 0o700 })
  rmSync(usual, { recursive: true, force: true })
  symlinkSync(place, usual)
  return place
}

function move(from: string, to: string): void {
  try {
    renameSync(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    cpSync(from, to, { recursive: true, verbatimSymlinks: true })
  }
}

/**
 * The command that starts the browser with what it gets as third and fourth file. Ubuntu takes sockets away from
 * programs that it shuts in, and those of Node.js are such; plain pipes stay.
 */
export function toBrowserCommand(program: string, args: readonly string[]): [string, string[]] {
  if (isDebians(program)) return ['/bin/sh', ['-c', AS_DEBIAN_DOES, program, ...args]]
  if (!homeOf(program)) return [program, [...args]]
  const pipes = '3< <(exec cat <&3 4>&- 2>&-) 4> >(exec cat >&4 3<&- 2>&-)'
  return ['bash', ['-c', `exec "$0" "$@" ${pipes}`, program, ...args]]
}

/**
 * Debian's launcher runs a dozen programs before the browser, most of them to find out what we know. Where it is the one
 * of these days, all that counts of it happens without them, and the first window is there 10 ms sooner.
 */
const AS_DEBIAN_DOES = `
for file in /etc/chromium.d/*; do
  case $file in */README | *.dpkg*) ;; *) . "$file" ;; esac
done
case $CHROMIUM_FLAGS in *--enable-remote-extensions*) ;; *) exec "$0" "$@" ;; esac
export CHROME_WRAPPER="$0" CHROME_DESKTOP=chromium.desktop
exec /usr/lib/chromium/chromium $CHROMIUM_FLAGS "$@"`

const DEBIANS_LAUNCHER = 'b16e04a5a260ca9d77a6958ce27dca18aaa0230f90bd445777b22489520e2e9d'

function isDebians(program: string): boolean {
  if (program !== '/usr/bin/chromium') return false
  // It also names the version of Debian.
  const text = readFileSync(program, 'utf8').replace(/^export CHROME_VERSION_EXTRA=.*\n/m, '')
  return createHash('sha256').update(text).digest('hex') === DEBIANS_LAUNCHER
}
