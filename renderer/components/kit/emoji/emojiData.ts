import { foldText } from '@shared/utils/foldText'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('EmojiPicker')

export const emojiCategories = [
  'smileys_people',
  'animals_nature',
  'food_drink',
  'travel_places',
  'activities',
  'objects',
  'symbols',
  'flags',
] as const
export type EmojiCategory = (typeof emojiCategories)[number]

export interface Emoji {
  text: string
  name: string
  /** Name and keywords for the search, as `foldText` returns them. */
  words: string
  version: number
  category: EmojiCategory
}

/** URLs of the files with emoji names, one per language. A new file is found without further changes. */
const files = import.meta.glob<string>('./data/*.txt', { query: '?url', import: 'default', eager: true })

function urlFor(language: string): string {
  const names = [language, language.split('-')[0], 'en']
  return names.map((name) => files[`./data/${name}.txt`]).find(Boolean)!
}

export function parseEmojis(file: string): Emoji[] {
  let category: EmojiCategory = 'smileys_people'
  const emojis: Emoji[] = []
  for (const line of file.split(/\r?\n/)) {
    if (line.startsWith('= ')) category = line.slice(2) as EmojiCategory
    else if (line && !line.startsWith('# ')) {
      const [text = '', version = '', name = '', more = ''] = line.split('|')
      const words = foldText(`${name} ${more}`)
      emojis.push({ text, name, words, version: Number(version), category })
    }
  }
  return emojis
}

const loads = new Map<string, Promise<Emoji[]>>()

async function fetchEmojis(url: string): Promise<Emoji[]> {
  const response = await fetch(url)
  if (!response.ok) {
    throw new Error(`Failed to load emoji data from ${url}: ${response.status} ${response.statusText}`)
  }
  return parseEmojis(await response.text())
}

/**
 * Loads all emojis with their names in a language, else in English. A failure isn't cached, so the next call tries
 * again.
 */
export function loadEmojis(language: string): Promise<Emoji[]> {
  const url = urlFor(language)
  let load = loads.get(url)
  if (!load) {
    load = fetchEmojis(url)
    loads.set(url, load)
    load.catch((error) => {
      loads.delete(url)
      logger.error('Failed to load localized emoji data', error)
    })
  }
  return load
}

const FONTS = 'var(--emoji-fonts)'
const BASELINE = '😀'
/** An emoji sequence that the font lacks is drawn as several emojis, and so at least this much wider than one. */
const SPLIT_WIDTH_RATIO = 1.5

/** The colour of the pixel into which a text is drawn with the fill colour `fill`. */
function drawnColor(canvas: OffscreenCanvasRenderingContext2D, text: string, fill: string): string {
  canvas.clearRect(0, 0, 1, 1)
  canvas.fillStyle = fill
  canvas.fillText(text, 0, 0)
  return canvas.getImageData(0, 0, 1, 1).data.join()
}

/** One emoji that came with each version, newest first. */
const samples: [version: number, emoji: string][] = [
  [15, '🫨'],
  [14, '🫠'],
  [13, '🥸'],
  [12, '🥱'],
  [11, '🥰'],
  [5, '🤩'],
]

/**
 * Detects the newest emoji version that the system's font supports: an emoji keeps its colours, a missing glyph is
 * drawn in the fill colour.
 */
function detectSupportedVersion(): number {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
  if (!canvas) return Infinity
  canvas.textBaseline = 'top'
  canvas.font = `100px ${getComputedStyle(document.body).getPropertyValue('--emoji-fonts') || 'sans-serif'}`
  canvas.scale(0.01, 0.01)
  const isDrawn = (emoji: string) => {
    const black = drawnColor(canvas, emoji, '#000')
    return black === drawnColor(canvas, emoji, '#fff') && !black.startsWith('0,0,0,')
  }
  // Without a colour font supported emojis can't be told from missing ones, so none is left out.
  if (!isDrawn(BASELINE)) return Infinity
  const newest = samples.findIndex(([, emoji]) => isDrawn(emoji))
  return newest <= 0 ? Infinity : samples[newest]![0] + 0.99
}

async function findSplitSequences(emojis: readonly Emoji[]): Promise<Set<string>> {
  const ruler = document.createElement('span')
  ruler.style.cssText = `position:absolute;left:-9999px;top:0;visibility:hidden;white-space:nowrap;font:32px/1 ${FONTS}`
  const spans = [BASELINE, ...emojis.map(({ text }) => text)].map((text) => {
    const span = document.createElement('span')
    span.textContent = text
    ruler.append(span)
    return span
  })
  document.body.append(ruler)
  // Without a system font for emojis ours is used, which the browser loads only now that an emoji is rendered.
  while (ruler.getBoundingClientRect() && document.fonts.status === 'loading') await document.fonts.ready
  const [baseline = 0, ...widths] = spans.map((span) => span.getBoundingClientRect().width)
  ruler.remove()
  if (!baseline) return new Set()
  return new Set(
    emojis.filter((_, index) => widths[index]! / SPLIT_WIDTH_RATIO >= baseline).map(({ text }) => text),
  )
}

let undrawable: Promise<(emoji: Emoji) => boolean> | null = null

/** Resolves to a function that tells which emojis this system can't draw. Measured once, when the window is idle. */
export function findUndrawable(emojis: readonly Emoji[]): Promise<(emoji: Emoji) => boolean> {
  undrawable ??= new Promise((resolve) => requestIdleCallback(resolve, { timeout: 1000 })).then(async () => {
    const version = detectSupportedVersion()
    const split = await findSplitSequences(emojis.filter(({ text }) => text.includes('\u200d')))
    return (emoji) => emoji.version > version || split.has(emoji.text)
  })
  return undrawable
}
