import { makeLetterLogo } from './letterDrawings'
import { GPT_LOGOS, MODEL_LETTER_LOGOS } from './letterLogos'
import { type Draw, type IconObject, makeLogo } from './logo'
import * as marks from './marks'

function logo(name: string, mark: { light: Draw; dark?: Draw } | Draw, colorPrimary: string): IconObject {
  const drawings = typeof mark === 'function' ? { light: mark } : mark
  return makeLogo({ name, viewBox: '0 0 24 24', ...drawings, colorPrimary })
}

const BOX = 24

const toLogoName = (key: string) => key.charAt(0).toUpperCase() + key.slice(1)

/** Large, small and special members differ by colour, and generations by their number. */
const GPT_COLORS: readonly [part: string, color: string][] = [
  ['nano', '#0E8F6E'],
  ['mini', '#1A7FB8'],
  ['codex', '#4B4FD8'],
  ['pro', '#7A3E9D'],
  ['image', '#B8466B'],
  ['audio', '#B4611C'],
  ['realtime', '#B4611C'],
  ['oss', '#5B6470'],
]

function makeGptLogo(key: string, name: string): IconObject {
  const [first = '', second = ''] = name.split('-')
  const color = GPT_COLORS.find(([part]) => name.includes(part))?.[1] ?? '#10131A'
  const letters = /^\d/.test(first) ? first : /^\d/.test(second) ? second.slice(0, 3) : first.slice(0, 2)
  return makeLetterLogo(toLogoName(key), { name: `GPT ${name}`, color, letters }, BOX)
}

/** The logos of model families by their key; loaded with the first model that is shown. */
export const MODEL_ICON_CATALOG: Readonly<Record<string, IconObject>> = {
  ...Object.fromEntries([...GPT_LOGOS].map(([key, name]) => [key, makeGptLogo(key, name)])),
  ...Object.fromEntries(
    Object.entries(MODEL_LETTER_LOGOS).map(([key, letters]) => [
      key,
      makeLetterLogo(toLogoName(key), letters, BOX),
    ]),
  ),
  anthropic: logo('Anthropic', marks.anthropic, '#CA9F7B'),
  aws: logo('Aws', marks.aws, '#FF9900'),
  cohere: logo('Cohere', marks.cohere, '#39594D'),
  deepseek: logo('Deepseek', marks.deepseek, '#4D6BFE'),
  gemini: logo('Gemini', marks.gemini, '#4285F4'),
  glm: logo('Glm', marks.zAi, '#000000'),
  grok: logo('Grok', marks.grok, '#000000'),
  kimi: logo('Kimi', marks.kimi, '#027AFF'),
  meta: logo('Meta', marks.meta, '#0082FB'),
  minimax: logo('Minimax', marks.minimax, '#E2167E'),
  mistral: logo('Mistral', marks.mistral, '#FA520F'),
  nvidia: logo('Nvidia', marks.nvidia, '#76B900'),
  openai: logo('Openai', marks.openai, '#000000'),
  perplexity: logo('Perplexity', marks.perplexity, '#20808D'),
  qwen: logo('Qwen', marks.qwen, '#615CED'),
  zai: logo('Zai', marks.zAi, '#000000'),
}
