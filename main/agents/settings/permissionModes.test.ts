import { expect, it } from 'vitest'

import { type ModeFacts, modeOf } from './permissionModes'

const person = { isForOthers: false }
const task = { isForOthers: true }
const stranger = { isForOthers: true, channel: 'default' }

it.each<[what: string, facts: ModeFacts, mode: string]>([
  ['what the person has set', { ...person, setting: 'acceptEdits' }, 'acceptEdits'],
  ['that also for a task', { ...task, setting: 'bypassPermissions' }, 'bypassPermissions'],
  ['no more than ask while nothing is set', { ...person, setting: undefined }, 'default'],
  ['no more than ask by a mode that nobody knows', { ...person, setting: 'everything' }, 'default'],
  ['what its channel has', { ...stranger, setting: 'bypassPermissions' }, 'default'],
  ['that also where it is more', { ...task, channel: 'acceptEdits', setting: 'default' }, 'acceptEdits'],
  ['nothing while it plans', { ...person, setting: 'acceptEdits', own: 'plan' }, 'plan'],
  ['nothing then for a task either', { ...task, setting: 'acceptEdits', own: 'plan' }, 'plan'],
  ['its accepted plan', { ...person, setting: 'plan', own: 'default' }, 'default'],
  ['that for the person alone', { ...task, setting: 'plan', own: 'default' }, 'plan'],
  ['no more by its plan than is set', { ...person, setting: 'default', own: 'acceptEdits' }, 'default'],
  [
    'less while strangers have somebody at work',
    { ...person, setting: 'acceptEdits', background: [stranger] },
    'default',
  ],
  [
    'as much for strangers as without the person',
    { ...stranger, setting: 'plan', background: [person] },
    'plan',
  ],
  [
    'all while only the person has',
    { ...person, setting: 'acceptEdits', background: [person] },
    'acceptEdits',
  ],
  ['no more in a turn that has begun', { ...person, setting: 'acceptEdits', running: 'plan' }, 'plan'],
  ['less at once', { ...person, setting: 'plan', running: 'acceptEdits' }, 'plan'],
])('lets an agent do %s', (_what, facts, mode) => {
  expect(modeOf(facts)).toBe(mode)
})
