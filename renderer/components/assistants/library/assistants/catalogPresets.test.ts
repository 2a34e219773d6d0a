import { readFile } from 'node:fs/promises'
import path from 'node:path'

import { expect, it, onTestFinished, vi } from 'vitest'

import { appLanguageOptions } from '@shared/data/preference/languages'

import en from '../../../../../resources/assistant-presets/en-US.json'
import {
  type AssistantPreset,
  buildAssistantCatalogTabs,
  filterAssistantCatalogPresets,
  loadAssistantPresets,
  toCreateAssistantDtoFromCatalogPreset,
} from './catalogPresets'

it.each(appLanguageOptions)('offers the ready-made assistants in $label', async ({ value: language }) => {
  const read = vi.fn(async (file: string) => readFile(path.join('resources', file), 'utf8'))
  vi.stubGlobal('window', { api: { fs: { read } } })
  onTestFinished(() => void vi.unstubAllGlobals())
  const presets = await loadAssistantPresets('.', language)
  // The same ones in the same groups, each under a name of its own.
  expect(presets.map(toForm)).toEqual(en.map(toForm))
  expect(new Set(presets.map((preset) => preset.name)).size).toBe(presets.length)

  const tabs = buildAssistantCatalogTabs(presets, { label: 'Mine', count: 0 }, 'All')
  for (const { id, count } of tabs)
    expect(filterAssistantCatalogPresets(presets, id, ' ')).toHaveLength(count)
  // The user's own model answers.
  expect(Object.keys(toCreateAssistantDtoFromCatalogPreset(presets[0]!))).toEqual([
    'name',
    'prompt',
    'emoji',
    'description',
  ])
})

/** What no translation changes; a group counts by where it stood first. */
function toForm({ emoji, group }: AssistantPreset, _index: number, all: readonly AssistantPreset[]) {
  const groups = [...new Set(all.flatMap((preset) => preset.group))]
  return { emoji, group: group.map((name) => groups.indexOf(name)) }
}
