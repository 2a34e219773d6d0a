import { accessSync, constants, readFileSync, statSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { findForbiddingRule } from './policies.ts'

const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
  'brave-browser',
]

const SNAP = '/snap/bin/chromium'

/** Where installers put the browsers when they don't put them on PATH. */
function usualPlaces(): string[] {
  if (process.platform === 'darwin') {
    // While ours runs, a click on the same browser in the Dock brings it forward: most people's own goes last.
    const names = ['Chromium', 'Microsoft Edge', 'Brave Browser', 'Google Chrome']
    const folders = ['/Applications', path.join(os.homedir(), 'Applications')]
    return folders.flatMap((folder) => names.map((name) => programIn(path.join(folder, `${name}.app`))))
  }
  if (process.platform === 'win32') {
    const roots = [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA]
    const programs = [
      'Chromium\\Application\\chrome.exe',
      'Google\\Chrome\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
      'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
    ]
    return roots.flatMap((root) => (root ? programs.map((program) => path.join(root, program)) : []))
  }
  const names = ['org.chromium.Chromium', 'com.google.Chrome', 'com.microsoft.Edge', 'com.brave.Browser']
  const flatpaks = ['/var/lib', path.join(os.homedir(), '.local/share')].flatMap((folder) =>
    names.map((name) => path.join(folder, 'flatpak/exports/bin', name)),
  )
  return [SNAP, '/snap/bin/brave', ...flatpaks]
}

/** A Mac's program is a folder, and that is what people know of it. */
function programIn(named: string): string {
  const { name, ext } = path.parse(named)
  return ext === '.app' ? path.join(named, 'Contents/MacOS', name) : named
}

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false // Absent or not ours to run: the next candidate decides.
  }
}

/** The Chromium-based browser that shows the pages: named by VORELITH_BROWSER, on PATH, or in a usual place. */
export function findBrowser(): string | null {
  const named = programIn(process.env.VORELITH_BROWSER ?? '')
  if (named) return isExecutable(named) ? named : null
  // On Windows only package managers put browsers there, behind launchers that would keep our pipe to themselves.
  const searchPath = process.platform === 'win32' ? '' : (process.env.PATH ?? '')
  const folders = searchPath.split(path.delimiter).filter(path.isAbsolute)
  const onPath = NAMES.flatMap((name) => folders.map((folder) => path.join(folder, name)))
  const isFree = (file: string) => isExecutable(file) && !leadsToSnap(file)
  const found = onPath.find(isFree)
  if (found) return found
  const installed = usualPlaces().filter(isExecutable)
  // Rules belong to one browser each, so another one often works.
  return installed.find((file) => !findForbiddingRule(file)) ?? installed[0] ?? null
}

/** What to do when there is none. */
export function explainMissingBrowser(): string {
  const named = process.env.VORELITH_BROWSER
  return named
    ? `No program stands at the path that VORELITH_BROWSER names: ${named}`
    : 'Vorelith needs a Chromium-based browser: install Chromium, Google Chrome, Microsoft Edge or Brave, or name one in VORELITH_BROWSER.'
}

/** Such a browser is shut in, so any other goes first. Ubuntu also has a script that leads there, installed or not. */
function leadsToSnap(file: string): boolean {
  return file === SNAP || (statSync(file).size < 10_000 && readFileSync(file, 'utf8').includes(SNAP))
}
