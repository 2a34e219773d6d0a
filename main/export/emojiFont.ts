import { globSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import ranges from '@fontsource/noto-color-emoji/unicode.json' with { type: 'json' }

import { BUILD_ROOT } from '../core/program.ts'

/** For systems that have no emojis or no flags. */
export const withEmojis = (fonts: string): string =>
  `First, ${fonts}, "Apple Color Emoji", "Noto Color Emoji", Flags, "Segoe UI Emoji", Emojis`

/** The fonts of the pages, which are there once these are built. */
export function describeEmojiFonts(): string {
  const folder = path.join(BUILD_ROOT, 'renderer/assets')
  const files = globSync('{TwemojiCountryFlags,noto-color-emoji}-*.woff*', { cwd: folder })
  const rules = files.flatMap((file) => {
    const describe = (name: string, range: string) =>
      `@font-face { font-family: ${name}; src: url("${pathToFileURL(path.join(folder, file)).href}"); unicode-range: ${range}; }`
    const [, part] = /noto-color-emoji-(\d+)-/.exec(file) ?? []
    if (part) return describe('Emojis', ranges[`[${part}]` as keyof typeof ranges])
    // The first draws nothing: see the one of the pages.
    return [describe('First', 'U+10FFFF'), describe('Flags', 'U+1F1E6-1F1FF')]
  })
  return rules.join('\n')
}
