import { expect, it, onTestFinished, vi } from 'vitest'

import en from '../../../../../resources/assistant-presets/en.json'
import zh from '../../../../../resources/assistant-presets/zh.json'
import {
  buildAssistantCatalogTabs,
  filterAssistantCatalogPresets,
  loadAssistantPresets,
  toCreateAssistantDtoFromCatalogPreset,
} from './catalogPresets'

it.each([
  ['de-DE', en, 'Summarizer'],
  ['zh-TW', zh, '内容摘要'],
])('offers ready-made assistants in the language of %s users', async (language, catalog, name) => {
  const read = vi.fn(async () => JSON.stringify(catalog))
  vi.stubGlobal('window', { api: { fs: { read } } })
  onTestFinished(() => void vi.unstubAllGlobals())
  const presets = await loadAssistantPresets('/resources', language)
  expect(read).toHaveBeenCalledWith(
    `/resources/assistant-presets/${catalog === zh ? 'zh' : 'en'}.json`,
    'utf8',
  )
  expect(presets.length).toBeGreaterThanOrEqual(40)
  expect(new Set(presets.map((preset) => preset.name)).size).toBe(presets.length)

  const tabs = buildAssistantCatalogTabs(presets, { label: 'Mine', count: 0 }, 'All')
  for (const { id, count } of tabs)
    expect(filterAssistantCatalogPresets(presets, id, ' ')).toHaveLength(count)
  const preset = presets.find((one) => one.name === name)!
  // The user's own model answers.
  expect(Object.keys(toCreateAssistantDtoFromCatalogPreset(preset))).toEqual([
    'name',
    'prompt',
    'emoji',
    'description',
  ])
})
