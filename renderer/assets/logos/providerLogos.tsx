import { makeLetterLogo } from './letterDrawings'
import { PROVIDER_LETTER_LOGOS } from './letterLogos'
import { type Draw, type IconObject, makeLogo } from './logo'
import * as marks from './marks'

/** Provider marks stand small in a large box. */
const small =
  (mark: Draw, ground?: string): Draw =>
  (id) => (
    <>
      {ground && <path fill={ground} d="M0 0h120v120H0z" />}
      <g transform="translate(18 18) scale(3.5)">{mark(id)}</g>
    </>
  )

/** "z-ai" → "ZAi" */
const toLogoName = (key: string) =>
  key === '3min-top'
    ? 'MinTop3'
    : key
        .split('-')
        .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
        .join('')

interface Mark {
  light: Draw
  dark?: Draw
}

function logo(name: string, mark: Mark | Draw, colorPrimary: string, filled = true): IconObject {
  const { light, dark } = typeof mark === 'function' ? { light: mark } : mark
  return makeLogo({
    name,
    viewBox: '0 0 120 120',
    light: small(light),
    ...(dark && { dark: small(dark) }),
    colorPrimary,
    filled,
  })
}

/** The logos of providers and services by their key; loaded with the first one that is shown. */
export const PROVIDER_ICON_CATALOG: Readonly<Record<string, IconObject>> = {
  ...Object.fromEntries(
    Object.entries(PROVIDER_LETTER_LOGOS).map(([key, letters]) => [
      key,
      makeLetterLogo(toLogoName(key), letters, 120),
    ]),
  ),
  anthropic: makeLogo({
    name: 'Anthropic',
    viewBox: '0 0 120 120',
    light: small(marks.anthropic.light, '#CA9F7B'),
    colorPrimary: '#CA9F7B',
    filled: false,
  }),
  /** Of whatever has no logo of its own: a window. */
  application: makeLogo({
    name: 'Application',
    viewBox: '0 0 120 120',
    light: () => (
      <>
        <path fill="#2BA471" d="M0 0h120v120H0z" />
        <path
          fill="none"
          stroke="#fff"
          strokeWidth="7"
          strokeLinejoin="round"
          d="M31 38h58v46H31zM31 53h58"
        />
      </>
    ),
    colorPrimary: '#2BA471',
  }),
  'aws-bedrock': logo('AwsBedrock', marks.aws, '#000000', false),
  azureai: logo('Azureai', marks.azure, '#000000'),
  bailian: logo('Bailian', marks.bailian, '#00EAD1'),
  'claude-code': logo('ClaudeCode', marks.anthropic, '#D97757'),
  cohere: logo('Cohere', marks.cohere, '#39594D'),
  dashscope: logo('Dashscope', marks.qwen, '#000000'),
  deepseek: logo('Deepseek', marks.deepseek, '#4D6BFE'),
  firecrawl: logo('Firecrawl', marks.firecrawl, '#FF4C00'),
  github: logo('Github', marks.github, '#000000'),
  'github-copilot': logo('GithubCopilot', marks.github, '#000000'),
  google: logo('Google', marks.google, '#4285F4'),
  grok: logo('Grok', marks.grok, '#000000'),
  groq: logo('Groq', marks.groq, '#F55036'),
  huggingface: logo('Huggingface', marks.huggingface, '#FFD21E'),
  mcp: logo('Mcp', marks.mcp, '#000000'),
  meta: logo('Meta', marks.meta, '#0082FB'),
  minimax: logo('Minimax', marks.minimax, '#E2167E'),
  'minimax-agent': logo('MinimaxAgent', marks.minimax, '#E2167E'),
  mistral: logo('Mistral', marks.mistral, '#FA520F'),
  moonshot: logo('Moonshot', marks.moonshot, '#000000'),
  nvidia: logo('Nvidia', marks.nvidia, '#76B900'),
  ollama: logo('Ollama', marks.ollama, '#000000'),
  openai: logo('Openai', marks.openai, '#000000'),
  openclaw: logo('Openclaw', marks.openclaw, '#FF4D4D'),
  openrouter: logo('Openrouter', marks.openrouter, '#7624F4'),
  perplexity: logo('Perplexity', marks.perplexity, '#20808D'),
  pulse: logo('Pulse', marks.pulse, '#00968F'),
  qwen: logo('Qwen', marks.qwen, '#615CED'),
  searxng: logo('Searxng', marks.searxng, '#3050FF'),
  tavily: logo('Tavily', marks.tavily, '#468BFF'),
  'tesseract-js': logo('TesseractJs', marks.tesseract, '#FDFDFE', false),
  'z-ai': logo('ZAi', marks.zAi, '#000000'),
  zentriin: logo('Zentriin', marks.zentriin, '#1D5FD1'),
  zhipu: logo('Zhipu', marks.zhipu, '#3859FF'),
}
