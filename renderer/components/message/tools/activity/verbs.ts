import type { TFunction } from 'i18next'

import { capitalize } from '@renderer/i18n/formats'

import type { ActivityTarget } from './targets'

/** What tools do, with the texts for it while it happens and afterwards. */
const VERBS = {
  analyze: ['analyzing', 'analyze'],
  build: ['building', 'build'],
  check: ['checking', 'check'],
  // It is done once somebody has scanned the code.
  connect: ['connect', 'connect'],
  copy: ['copying', 'copy'],
  create: ['creating', 'create'],
  delete: ['deleting', 'delete'],
  download: ['downloading', 'download'],
  execute: ['executingCommand', 'executeCommand'],
  extract: ['extracting', 'extract'],
  install: ['installing', 'install'],
  modify: ['modifying', 'modify'],
  move: ['moving', 'move'],
  open: ['opening', 'open'],
  search: ['searching', 'search'],
  send: ['sending', 'send'],
  start: ['starting', 'start'],
  switch: ['switching', 'switch'],
  sync: ['syncing', 'sync'],
  upload: ['uploading', 'upload'],
  view: ['viewing', 'view'],
  write: ['writing', 'write'],
} as const
export type ActivityVerb = keyof typeof VERBS

/** "Searching code files", later "Searched code files". */
export function sayActivity(
  t: TFunction,
  isActive: boolean,
  verb: ActivityVerb,
  target?: ActivityTarget,
): string {
  // Each language puts its verb and what it is about into an order of its own.
  // A command is run, not run for mails.
  const about = target && verb !== 'execute' ? t(`message.tools.activity.${target}`) : ''
  const text = t(`message.tools.activity.${VERBS[verb][isActive ? 0 : 1]}`, { target: about }).trim()
  // Where the verb comes last, it may stand alone.
  return capitalize(text)
}
