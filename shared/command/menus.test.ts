import { expect, it } from 'vitest'

import type { CommandId } from './commands'
import { type MenuContribution, resolveContributions } from './menus'

it('puts the commands of a menu in order, with a line between groups', () => {
  const entry = (command: CommandId, group: string, order: number): MenuContribution => {
    return { command, group, order, location: 'tray' }
  }
  const contributions = [
    entry('topic.rename', 'b', 1),
    entry('topic.create', 'a', 2),
    { ...entry('app.search', 'ab', 1), when: { type: 'key', key: 'isSearching' } as const },
    entry('app.zoom.in', 'a', 2),
    { ...entry('topic.create', 'a', 1), location: 'application.menu' as const },
  ]
  const getCommandState = (command: CommandId) => ({ label: command, enabled: true })
  const { items } = resolveContributions(contributions, { location: 'tray', context: {}, getCommandState })
  const item = (command: CommandId) => {
    return { type: 'command', command, label: command, enabled: true, shortcutLabel: '' }
  }
  expect(items).toEqual([
    item('app.zoom.in'),
    item('topic.create'),
    { type: 'separator' },
    item('topic.rename'),
  ])
})
