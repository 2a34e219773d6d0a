import { readdirSync, statSync } from 'node:fs'
import path from 'node:path'
import { parentPort } from 'node:worker_threads'

/**
 * Whether something has changed since the last build. Runs beside the program that loads, so it is plain JavaScript:
 * stripping types would take longer than looking.
 */
const root = path.resolve(import.meta.dirname, '..')
const built = [
  'dist/main/index.js',
  'dist/scripts/services/network/printMissingCertificates.js',
  'dist/bridge/index.js',
  'dist/renderer/windows/main/index.html',
]
const settings = [
  'vite.config.ts',
  'vite.bridge.config.ts',
  'vite.main.config.ts',
  'vite.scripts.config.ts',
  'package-lock.json',
]
const sources = ['bridge', 'main', 'renderer', 'runtime', 'shared']

const oldest = Math.min(...built.map((file) => changedAt(path.join(root, file))))
const isOutdated =
  settings.some((file) => changedAt(path.join(root, file)) > oldest) ||
  sources.some((folder) => hasNewer(path.join(root, folder), oldest))
parentPort?.postMessage(isOutdated)

/**
 * Folders count as well: a deleted file leaves its mark only there.
 * @param {string} folder
 * @param {number} than
 * @returns {boolean}
 */
function hasNewer(folder, than) {
  return (
    changedAt(folder) > than ||
    readdirSync(folder, { withFileTypes: true }).some((entry) => {
      const inside = `${folder}/${entry.name}` // The start waits for this walk, and `path.join` is half of it.
      return entry.isDirectory() ? hasNewer(inside, than) : changedAt(inside) > than
    })
  )
}

/** @param {string} file */
function changedAt(file) {
  return statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0
}
