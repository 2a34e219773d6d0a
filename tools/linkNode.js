import {
  copyFileSync,
  existsSync,
  linkSync,
  lstatSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

/**
 * Lets npm scripts run on the Node.js that was installed for this system. Older versions of npm take its link away
 * again when they leave out the builds for other systems, and the script that newer ones put there on Windows would
 * come between the program and Ctrl+C.
 */
// The oldest versions of Node.js that can install it don't know `import.meta.dirname`.
const modules = fileURLToPath(new URL('../node_modules', import.meta.url))
const name = process.platform === 'win32' ? 'node.exe' : 'node'
const link = path.join(modules, '.bin', name)
const outdated = path.join(modules, '.bin', `outdated-${name}`)

const { optionalDependencies } = JSON.parse(readFileSync(path.join(modules, '../package.json'), 'utf8'))
const builds = Object.keys(optionalDependencies).map((build) => path.join(modules, build, 'bin', name))
const installed = builds.find((file) => existsSync(file))

if (installed && idOf(installed) !== idOf(link)) {
  if (lstatSync(link, { throwIfNoEntry: false })) renameSync(link, outdated)
  try {
    linkSync(installed, link)
  } catch {
    copyFileSync(installed, link) // Memory sticks and some network drives know no links.
  }
}
try {
  rmSync(outdated, { force: true })
} catch {
  // On Windows it can't go while it runs this script: the next installation removes it.
}

function idOf(file) {
  return statSync(file, { bigint: true, throwIfNoEntry: false })?.ino
}
