import ranges from '@fontsource/noto-color-emoji/unicode.json'

import { blobToDataUrl } from './images/blobs'

/**
 * Emojis for systems that have none: the last font of `--emoji-fonts`, in parts of which a page only loads what it shows.
 * Flags have a font of their own. The smaller files of the package hold pictures that no Chromium draws.
 */
const files = import.meta.glob<string>(
  '../../node_modules/@fontsource/noto-color-emoji/files/noto-color-emoji-{[1-9],10}-400-normal.woff',
  { query: '?url', import: 'default', eager: true },
)
const FAMILY = 'Vorelith Emoji'

const parts = Object.entries(files).map(([file, url]) => {
  const [, part] = /-(\d+)-400-/.exec(file)!
  const unicodeRange = ranges[`[${part}]` as keyof typeof ranges]
  return { url, face: new FontFace(FAMILY, `url(${url})`, { unicodeRange }) }
})
for (const { face } of parts) document.fonts.add(face)

/** What the page has loaded of it, for a picture of the page, which sees no fonts beside its own. */
export async function describeLoadedEmojis(): Promise<string> {
  const loaded = parts.filter(({ face }) => face.status === 'loaded')
  const rules = loaded.map(async ({ url, face }) => {
    const source = await blobToDataUrl(await (await fetch(url)).blob())
    return `@font-face { font-family: '${FAMILY}'; src: url(${source}); unicode-range: ${face.unicodeRange}; }`
  })
  return (await Promise.all(rules)).join('\n')
}
