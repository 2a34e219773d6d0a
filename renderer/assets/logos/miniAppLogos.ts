import { useIcon } from './iconLoader'
import { type IconRef, modelIconRef, providerIconRef } from './iconRegistry'
import type { IconObject } from './logo'

/** Those whose logo has the same name in the catalogue. */
const SAME_NAME =
  'application radeon-cloud openclaw openai google silicon deepseek zhipu moonshot baichuan qwen step doubao ' +
  'bytedance groq anthropic wenxin baidu yuanbao sensetime xinghuo metaso poe perplexity devv tng felo duck genspark ' +
  'grok twitter flowith xiaoyi notebooklm coze dify lingxi mistral abacus lambda monica zhida n8n you longcat ' +
  'huggingface ima dangbei'

const MINI_APP_ICON_REFS = new Map<string, IconRef>([
  ...SAME_NAME.split(' ').map((id) => [id, providerIconRef(id)] as const),
  ['quor', providerIconRef('zentriin')],
  ['gemini', providerIconRef('google')],
  ['zeroone', providerIconRef('zero-one')],
  ['dashscope', providerIconRef('qwen')],
  ['stepfun', providerIconRef('step')],
  ['minimax', providerIconRef('minimax-agent')],
  ['claude', providerIconRef('anthropic')],
  ['namiai', providerIconRef('nami-ai')],
  ['thinkany', providerIconRef('think-any')],
  ['githubcopilot', providerIconRef('github-copilot')],
  ['mintop3', providerIconRef('3min-top')],
  ['3mintop', providerIconRef('3min-top')],
  ['aistudio', providerIconRef('ai-studio')],
  ['zai', providerIconRef('z-ai')],
  ['bolt', providerIconRef('bolt-new')],
  ['hailuo', modelIconRef('hailuo')],
  ['ling', modelIconRef('ling')],
])

/** The logo that the id of a mini app's logo names, in capitals or not. */
export const getMiniAppsLogoRef = (logoId: string | null | undefined): IconRef | undefined =>
  MINI_APP_ICON_REFS.get(logoId?.toLowerCase() ?? '')

export const useMiniAppLogo = (logoId: string | null | undefined): IconObject | undefined =>
  useIcon(getMiniAppsLogoRef(logoId))

interface IconDisplayConfig {
  /** Of the avatar's size. */
  scale: number
  borderRadius?: number
}

const defaultIcon: IconDisplayConfig = { scale: 1.2 }
/** For drawings that fill their whole box. */
const miniAppContainedIcon: IconDisplayConfig = { scale: 5 / 7, borderRadius: 10 }
const providerListContainedIcon: IconDisplayConfig = { scale: 5 / 7, borderRadius: 5 }

const ICON_DISPLAY_CONFIG = {
  'mini-app': {
    config: miniAppContainedIcon,
    ids: 'abacus zeroone minimax radeon-cloud groq anthropic claude felo mintop3 3mintop coze ling'.split(
      ' ',
    ),
  },
  'provider-list': {
    config: providerListContainedIcon,
    ids: 'zentriin aihubmix lmstudio anthropic yi groq aws-bedrock'.split(' '),
  },
}

/** How large and how round a logo is drawn inside of its avatar. */
export function getIconDisplayConfig(
  context: keyof typeof ICON_DISPLAY_CONFIG,
  iconId: string | null | undefined,
): IconDisplayConfig | undefined {
  if (!iconId) return undefined
  const { config, ids } = ICON_DISPLAY_CONFIG[context]
  return ids.includes(iconId.toLowerCase()) ? config : defaultIcon
}

export const toIconStyle = ({ scale, borderRadius }: IconDisplayConfig) => ({
  width: `${scale * 100}%`,
  height: `${scale * 100}%`,
  flexShrink: 0,
  ...(borderRadius && { borderRadius, overflow: 'hidden' }),
})
