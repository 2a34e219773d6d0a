import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'

const root = path.resolve(import.meta.dirname, '../..')
const cache = path.join(root, 'node_modules/.cache/packages')

/** The folder of a package in the version of our lock file, also of one that npm leaves out on this system. */
export function findModule(name: string): string {
  const installed = path.join(root, 'node_modules', name)
  return existsSync(path.join(installed, 'package.json')) ? installed : fetchModule(name)
}

function fetchModule(name: string): string {
  const { packages } = JSON.parse(readFileSync(path.join(root, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, { version: string; integrity: string }>
  }
  const locked = packages[`node_modules/${name}`]
  if (!locked) throw new Error(`package-lock.json doesn't know ${name}`)
  const folder = path.join(cache, name.replace('/', '-'), locked.version)
  if (existsSync(folder)) return folder

  mkdirSync(path.dirname(folder), { recursive: true })
  const work = mkdtempSync(`${folder}-`)
  try {
    console.log(`Fetching ${name} ${locked.version} …`)
    execFileSync('npm', ['pack', `${name}@${locked.version}`, '--silent'], { cwd: work, stdio: 'pipe' })
    const archive = path.join(work, readdirSync(work)[0]!)
    const hash = createHash('sha512').update(readFileSync(archive)).digest('base64')
    if (locked.integrity !== `sha512-${hash}`) throw new Error(`${name} isn't what the lock file expects`)
    const unpacked = path.join(work, 'unpacked')
    mkdirSync(unpacked)
    execFileSync('tar', ['-xzf', archive, '-C', unpacked, '--strip-components=1'])
    renameSync(unpacked, folder)
  } finally {
    rmSync(work, { recursive: true, force: true })
  }
  return folder
}
