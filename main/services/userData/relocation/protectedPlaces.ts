import path from 'node:path'

import { application } from '../../../core/application'
import { isPathInside, normalizeForComparison } from '../../../core/fs'
import { isMac, isWin } from '../../../core/platform'

import { sessionRoot } from './browserAside'
import { canonicalPath } from './places'
import { RelocationValidationError } from './RelocationValidationError'

/** Right below the root of the system's disk; deeper folders are the user's own decision. */
const SYSTEM_FOLDERS = isWin
  ? ['windows', 'program files', 'program files (x86)', 'programdata', 'recovery', '$recycle.bin']
  : isMac
    ? ['system', 'library', 'applications', 'bin', 'sbin', 'usr', 'private']
    : ['bin', 'boot', 'dev', 'etc', 'lib', 'lib64', 'proc', 'root', 'run', 'sbin', 'sys', 'usr', 'var']

/** Keeps the data out of folders that belong to the program or the system, or hold everything of the user. */
export async function assertTargetIsNotProtected(target: string, realTarget: string): Promise<void> {
  const refuse = (text: string): never => {
    throw new RelocationValidationError('target_protected', text, target)
  }
  const real = normalizeForComparison(realTarget)
  const normalize = async (place: string) => normalizeForComparison(await canonicalPath(place))

  const trees = [sessionRoot(), ...TREES.map((key) => application.getPath(key))]
  for (const tree of await Promise.all(trees.map(normalize))) {
    if (isPathInside(real, tree) || isPathInside(tree, real)) {
      refuse('target overlaps a protected application or system directory:')
    }
  }
  const folders = FOLDERS.map((key) => application.getPath(key))
  if (isWin) folders.push(path.dirname(application.getPath('sys.home')))
  if ((await Promise.all(folders.map(normalize))).includes(real)) {
    refuse('target is a protected user or system directory:')
  }
  if (isSystemFolder(target) || isSystemFolder(realTarget)) {
    refuse('target is a protected operating-system directory:')
  }
}

const TREES = ['app.install', 'app.updates', 'app.root', 'app.extra_resources', 'zentri.home'] as const
const FOLDERS = [
  'sys.home',
  'sys.appdata',
  'sys.temp',
  'sys.downloads',
  'sys.documents',
  'sys.desktop',
] as const

function isSystemFolder(target: string): boolean {
  const { root } = path.parse(target)
  const systemRoot = path.parse(application.getPath('sys.appdata')).root
  if (isWin && root.toLowerCase() !== systemRoot.toLowerCase()) return false
  return SYSTEM_FOLDERS.includes(path.relative(root, target).toLowerCase())
}
