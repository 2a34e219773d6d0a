import '@renderer/services/testing'

import { describe, expect, it } from 'vitest'

import {
  createFallbackWorkdirLabelEntries,
  createSessionDisplayGroupResolver,
  createSessionWorkdirDisplayMaps,
  getSessionWorkdirGroupId,
  type GroupedSession,
  type ListedWorkspace,
  type SessionDisplayMode,
  sortSessionsForDisplayGroups,
} from '.'

const folder = (id: string, path: string, name = '', type: 'user' | 'system' = 'user') =>
  ({ id, path, name, type }) as ListedWorkspace

const session = (id: string, workspace?: ListedWorkspace, more: Partial<GroupedSession> = {}) =>
  ({
    id,
    agentId: 'known',
    orderKey: id,
    updatedAt: '2026-12-30T10:00:00',
    workspaceId: workspace?.id,
    workspace,
    ...more,
  }) as GroupedSession

it('names folders by their last part, and by their parent where two are alike', () => {
  expect(
    createFallbackWorkdirLabelEntries(['/a/app', 'C:\\b\\app', '/tool']).map(([, label]) => label),
  ).toEqual(['a/app', 'b/app', 'tool'])
})

it('gives each workspace in use a group, and the folders that have none', () => {
  const first = folder('w1', '/srv/site/')
  const twin = folder('w2', '/srv/site', 'Twin')
  const unused = folder('w3', '/unused')
  const sessions = [
    session('a', folder('gone', '/other')),
    session('b', twin),
    session('c', folder('', '/srv/site')),
  ]
  const display = createSessionWorkdirDisplayMaps(sessions, [first, twin, unused])
  expect([...display.labelByGroupId.values()]).toEqual(['site', 'Twin', 'other'])
  const groups = sessions.map((each) => display.labelByGroupId.get(getSessionWorkdirGroupId(each, display)))
  expect(groups).toEqual(['other', 'Twin', 'site'])

  const apps = [folder('1', '/a/app', 'app'), folder('2', '/b/app', 'app')]
  const { labelByGroupId } = createSessionWorkdirDisplayMaps(
    apps.map((app) => session(app.id, app)),
    apps,
  )
  expect([...labelByGroupId.values()]).toEqual(['a/app', 'b/app'])
})

describe('sessions', () => {
  const sessions = [
    session('none'),
    session('system', folder('s', '/tmp/x', '', 'system')),
    session('site 2', folder('w', '/site')),
    session('lost', folder('w', '/site'), { agentId: 'deleted', updatedAt: '2026-12-29T10:00:00' }),
    session('pinned', undefined, { pinned: true }),
    session('site 1', folder('w', '/site'), { updatedAt: '2026-12-30T09:00:00' }),
  ]
  const workdirDisplay = createSessionWorkdirDisplayMaps(sessions, [folder('w', '/site')])
  const labels = {
    pinned: 'Pinned',
    time: { today: 'Today', yesterday: 'Yesterday', 'this-week': 'This week', earlier: 'Earlier' },
    agent: { unknown: 'Unknown' },
    workdir: { none: 'No folder' },
  }

  it.each<[SessionDisplayMode, string]>([
    [
      'time',
      'Pinned: pinned | Today: none | Today: system | Today: site 2 | Today: site 1 | Yesterday: lost',
    ],
    [
      'agent',
      'Pinned: pinned | Scribe: none | Scribe: site 1 | Scribe: site 2 | Scribe: system | Unknown: lost',
    ],
    [
      'workdir',
      'Pinned: pinned | site: lost | site: site 1 | site: site 2 | No folder: none | No folder: system',
    ],
  ])('stand in groups by %s', (mode, expected) => {
    const now = new Date('2026-12-30T12:00:00').getTime()
    const agentById = new Map([['known', { name: 'Scribe' }]])
    const groupOf = createSessionDisplayGroupResolver({ mode, now, agentById, labels, workdirDisplay })
    const agentRankById = new Map([['known', 0]])
    const sorted = sortSessionsForDisplayGroups(sessions, { mode, now, agentRankById, workdirDisplay })
    expect(sorted.map((each) => `${groupOf(each)!.label}: ${each.id}`).join(' | ')).toBe(expected)
  })
})
