import { type Draw, type IconObject, makeLogo } from './logo'
import * as marks from './marks'

function logo(name: string, mark: { light: Draw; dark?: Draw } | Draw, colorPrimary: string): IconObject {
  const drawings = typeof mark === 'function' ? { light: mark } : mark
  return makeLogo({ name, viewBox: '0 0 24 24', ...drawings, colorPrimary })
}

/** The logos of model families by their key; loaded with the first model that is shown. */
export const MODEL_ICON_CATALOG: Readonly<Record<string, IconObject>> = {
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
}
