import { accessSync, constants } from 'node:fs'
import path from 'node:path'

const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
  'brave-browser',
]

/** Where installers put the browsers when they don't put them on PATH. */
function usualPlaces(): string[] {
  if (process.platform === 'darwin') {
    return ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    )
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
  return ['/snap/bin/chromium', '/var/lib/flatpak/exports/bin/org.chromium.Chromium']
}

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false // Absent or not ours to run: the next candidate decides.
  }
}

/** The Chromium-based browser that shows the pages: named by VORELITH_BROWSER, on PATH, or in a usual place. */
export function findBrowser(): string | null {
  const named = process.env.VORELITH_BROWSER
  if (named) return isExecutable(named) ? named : null
  const folders = (process.env.PATH ?? '').split(path.delimiter).filter(path.isAbsolute)
  const onPath = NAMES.flatMap((name) => folders.map((folder) => path.join(folder, name)))
  return [...onPath, ...usualPlaces()].find(isExecutable) ?? null
}
