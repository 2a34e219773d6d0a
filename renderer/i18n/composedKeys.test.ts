import { commandRows, findCommandDefinition } from '@shared/command/commands'
import {
  BuiltinMcpServerNames,
  getBuiltInMcpServerDescriptionLabelKey,
  getMcpServerTitleKey,
} from '@shared/data/mcp/builtinServers'
import { expect, it } from 'vitest'

import english from './locales/en-US.json'

/** `tools/checkTexts.ts` finds only keys that stand in the code as a whole, so `npm run check` runs this test, too. */
it.each([
  ['command', commandRows.map(([id]) => findCommandDefinition(id)!.titleKey)],
  [
    'built-in MCP server',
    Object.values(BuiltinMcpServerNames).flatMap((name) => [
      getMcpServerTitleKey(name)!,
      getBuiltInMcpServerDescriptionLabelKey(name),
    ]),
  ],
])('every %s has its texts', (_, keys) => {
  const textOf = (key: string) =>
    key.split('.').reduce<unknown>((texts, name) => (texts as Record<string, unknown>)?.[name], english)
  expect(keys.filter((key) => typeof textOf(key) !== 'string')).toEqual([])
})
