import { describe, expect, it } from 'vitest'

import type { CommandId } from './commands'
import { parseContextExpr } from './contextExpr'
import { findKeybindingConflicts } from './keybindingConflicts'
import {
  buildNextPreference,
  getCommandShortcutLabel,
  type KeybindingRule,
  REGISTERED_KEYBINDINGS,
  resolveCommandByKeybinding,
  resolveCommandKeybinding,
  resolveCommandShortcutPreference,
  type StoredShortcuts,
} from './keybindings'
import {
  formatKeyDisplay,
  getShortcutBindingFromKeyboardEvent,
  isValidShortcut,
  type KeyPress,
  normalizeShortcutBinding,
  readPrintedKeys,
} from './shortcutKeys'

const context = {}
const press = (keys: Partial<KeyPress>): KeyPress => ({
  key: '',
  code: '',
  ctrlKey: false,
  metaKey: false,
  altKey: false,
  shiftKey: false,
  ...keys,
})

it.each([
  [
    'A German one',
    { BracketLeft: 'ü', BracketRight: '+', KeyZ: 'y', Minus: 'ß' },
    ['Ctrl+Ü', undefined, 'Ctrl+Y'],
  ],
  ['A Russian one', { BracketLeft: 'х', BracketRight: 'ъ', KeyZ: 'я' }, ['Ctrl+[', 'Ctrl+]', 'Ctrl+Z']],
])('names the keys that are printed on the keyboard: %s', (_, layout, expected) => {
  const printedKeys = readPrintedKeys(Object.entries(layout))
  const nameOf = (key: string) =>
    getCommandShortcutLabel(
      'app.search',
      { binding: ['CommandOrControl', key], enabled: true },
      {
        context,
        isMac: false,
        printedKeys,
      },
    )
  expect(['[', ']', 'Z'].map(nameOf)).toEqual(expected)
})

it('ships shortcuts that a person could have chosen, each for one command', () => {
  const chosen = REGISTERED_KEYBINDINGS.filter((rule) => rule.defaultPreference.binding.length)
  const bindings = chosen.flatMap((rule) => [
    rule.defaultPreference.binding,
    ...(rule.additionalBindings ?? []),
  ])
  expect(bindings.filter((binding) => !isValidShortcut(binding))).toEqual([])
  expect(bindings.map(normalizeShortcutBinding)).toEqual(bindings)
  for (const platform of ['darwin', 'win32', 'linux']) {
    const conflicts = chosen.flatMap(({ command, defaultPreference: preference }) =>
      findKeybindingConflicts({ command, preference, preferences: {}, platform }),
    )
    expect(conflicts).toEqual([])
  }
})

describe('keys', () => {
  it.each([
    ['darwin', { metaKey: true, code: 'KeyK', key: 'k' }, ['CommandOrControl', 'K']],
    ['darwin', { ctrlKey: true, code: 'KeyK', key: 'k' }, ['Ctrl', 'K']],
    ['win32', { ctrlKey: true, code: 'KeyK', key: 'л' }, ['CommandOrControl', 'K']],
    ['linux', { metaKey: true, shiftKey: true, code: 'Digit1', key: '!' }, ['Shift', 'Meta', '1']],
    ['linux', { shiftKey: true, altKey: true, code: 'AltLeft', key: 'Alt' }, ['Alt', 'Shift']],
    ['linux', { ctrlKey: true, code: 'NumpadAdd', key: '+' }, ['CommandOrControl', 'numadd']],
    ['linux', { ctrlKey: true, code: 'BracketRight', key: '+' }, ['CommandOrControl', '=']],
    ['linux', { ctrlKey: true, code: 'Slash', key: '-' }, ['CommandOrControl', '-']],
    ['linux', { code: '', key: 'Escape' }, ['Escape']],
  ])('on %s, %o is %o', (platform, keys, binding) => {
    expect(getShortcutBindingFromKeyboardEvent(press(keys), platform)).toEqual(binding)
  })

  it('are known by many names and stand in one order', () => {
    expect(normalizeShortcutBinding(['k', ' shift ', 'CmdOrCtrl', 'K', 'hyper', 'f5'])).toEqual([
      'CommandOrControl',
      'Shift',
      'K',
      'F5',
    ])
  })

  it.each([
    [['F5'], true],
    [['Escape'], true],
    [['Shift', 'K'], true],
    [['K'], false],
    [['Shift', 'Alt'], false],
    [['Alt', 'K', 'K'], false],
    [['Alt', 'constructor'], false],
    [[], false],
  ])('make a shortcut or not: %o', (binding, isValid) => {
    expect(isValidShortcut(binding)).toBe(isValid)
  })

  it('read as each system writes them', () => {
    const tokens = ['CommandOrControl', 'Meta', 'numadd', 'Escape']
    expect(tokens.map((token) => formatKeyDisplay(token, true))).toEqual(['⌘', '⌘', 'Numadd', 'Escape'])
    expect(tokens.map((token) => formatKeyDisplay(token, false))).toEqual(['Ctrl', 'Win', 'Numadd', 'Escape'])
  })
})

describe("a command's shortcut", () => {
  const shortcutOf = (stored: Parameters<typeof resolveCommandShortcutPreference>[1]) =>
    resolveCommandShortcutPreference('topic.create', stored)

  it('is the shipped one until the user chooses another, or none', () => {
    expect(shortcutOf(undefined)).toEqual({ binding: ['CommandOrControl', 'N'], enabled: true })
    expect(shortcutOf({ binding: ['f5'] })).toEqual({ binding: ['F5'], enabled: true })
    expect(shortcutOf({ binding: [], enabled: false })).toEqual({ binding: [], enabled: false })
    expect(resolveCommandShortcutPreference('nothing.at_all', undefined)).toBeUndefined()
  })

  it('keeps its keys while it is switched off, and shows them nowhere', () => {
    const off = buildNextPreference(shortcutOf(undefined)!, undefined, { enabled: false })
    expect(off).toEqual({ binding: ['CommandOrControl', 'N'], enabled: false })
    const resolved = resolveCommandKeybinding({ command: 'topic.create', preference: off, context })
    expect(resolved).toMatchObject({ binding: ['CommandOrControl', 'N'], accelerator: undefined })
    expect(getCommandShortcutLabel('topic.create', off, { context, isMac: true })).toBeUndefined()
    expect(getCommandShortcutLabel('topic.create', undefined, { context, isMac: true })).toBe('⌘N')
    expect(getCommandShortcutLabel('topic.create', undefined, { context, isMac: false })).toBe('Ctrl+N')
  })
})

describe('pressed keys', () => {
  const find = (binding: string[], preferences: StoredShortcuts = {}, blocked?: CommandId) =>
    resolveCommandByKeybinding({
      binding,
      preferences,
      context,
      platform: 'linux',
      scope: 'page',
      canExecuteCommand: (command) => command !== blocked,
    })

  it('mean the first command that can run', () => {
    expect(find(['CommandOrControl', 'N'])).toBe('topic.create')
    expect(find(['Ctrl', 'N'])).toBe('topic.create')
    const same = { 'topic.rename': { binding: ['CommandOrControl', 'N'], enabled: true } }
    expect(find(['CommandOrControl', 'N'], same)).toBe('topic.create')
    expect(find(['CommandOrControl', 'N'], same, 'topic.create')).toBe('topic.rename')
    // Not every system takes it before it reaches the page.
    expect(find(['CommandOrControl', 'Shift', 'Space'])).toBe('quick_assistant.toggle')
  })

  it('reach a command by its further bindings only while its own works', () => {
    const numpad = ['CommandOrControl', 'numadd']
    expect(find(numpad)).toBe('app.zoom.in')
    expect(find(numpad, { 'app.zoom.in': { binding: [], enabled: true } })).toBeUndefined()
    expect(find(numpad, { 'app.zoom.in': { binding: ['F6'], enabled: false } })).toBeUndefined()
  })
})

describe('a taken combination', () => {
  const preference = { binding: ['Mod', 'n'], enabled: true }
  const conflictsOf = (changes: Partial<Parameters<typeof findKeybindingConflicts>[0]> = {}) =>
    findKeybindingConflicts({ command: 'topic.rename', preference, preferences: {}, ...changes })

  it('is reported with the command that has it', () => {
    expect(conflictsOf()).toEqual([
      {
        command: 'topic.rename',
        conflictingCommand: 'topic.create',
        binding: ['CommandOrControl', 'N'],
        conflictingBinding: ['CommandOrControl', 'N'],
        trigger: 'main',
        conflictingTrigger: 'main',
      },
    ])
    const zoom = { binding: ['CommandOrControl', 'numadd'], enabled: true }
    expect(conflictsOf({ preference: zoom })).toMatchObject([
      { conflictingCommand: 'app.zoom.in', conflictingTrigger: 'additional' },
    ])
  })

  it('is free when one side is off, elsewhere, or never live with the other', () => {
    expect(conflictsOf({ preference: { ...preference, enabled: false } })).toEqual([])
    const off = { 'topic.create': { binding: ['CommandOrControl', 'N'], enabled: false } }
    expect(conflictsOf({ preferences: off })).toEqual([])

    const rule = (command: CommandId, rest: Partial<KeybindingRule>): KeybindingRule => ({
      ...REGISTERED_KEYBINDINGS.find((candidate) => candidate.command === command)!,
      ...rest,
    })
    const conflictsAmong = (own: Partial<KeybindingRule>, other: Partial<KeybindingRule>) =>
      conflictsOf({ rules: [rule('topic.rename', own), rule('topic.create', other)] }).length
    expect(conflictsAmong({ when: parseContextExpr('a') }, { when: parseContextExpr('!a') })).toBe(0)
    expect(conflictsAmong({ when: parseContextExpr('a') }, { when: parseContextExpr('b') })).toBe(1)
    expect(conflictsAmong({ supportedPlatforms: ['darwin'] }, { supportedPlatforms: ['linux'] })).toBe(0)
  })
})
