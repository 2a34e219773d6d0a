import type { MiniAppRegion } from '../miniApp'

export interface MiniAppPreset {
  id: string
  name: string
  url: string
  /** Key of a built-in logo. */
  logo?: string
  /** Absent: true. */
  bordered?: boolean
  background?: string
  /** Regions in which the app is offered; absent: everywhere. */
  supportedRegions?: MiniAppRegion[]
  nameKey?: string
  /** A service of our own. When an update adds it, it goes to the top of the user's list, others to the end. */
  isOwn?: boolean
}

/** For apps whose accounts need a Chinese phone number. */
const supportedRegions: MiniAppRegion[] = ['CN']

/** Mini apps that ship with the application, in the order in which a new user sees them. */
export const PRESETS_MINI_APPS: readonly MiniAppPreset[] = [
  { id: 'openai', name: 'ChatGPT', url: 'https://chatgpt.com/', logo: 'openai' },
  { id: 'claude', name: 'Claude', url: 'https://claude.ai/', logo: 'claude' },
  { id: 'gemini', name: 'Gemini', url: 'https://gemini.google.com/', logo: 'gemini' },
  { id: 'deepseek', name: 'DeepSeek', url: 'https://chat.deepseek.com/', logo: 'deepseek' },
  { id: 'grok', name: 'Grok', url: 'https://grok.com/', logo: 'grok' },
  { id: 'perplexity', name: 'Perplexity', url: 'https://www.perplexity.ai/', logo: 'perplexity' },
  { id: 'mistral', name: 'Le Chat', url: 'https://chat.mistral.ai/', logo: 'mistral' },
  { id: 'qwen', name: 'Qwen', url: 'https://chat.qwen.ai/', logo: 'qwen' },
  { id: 'moonshot', name: 'Kimi', url: 'https://www.kimi.com/', logo: 'moonshot' },
  { id: 'zai', name: 'Z.ai', url: 'https://chat.z.ai/', logo: 'zai' },
  { id: 'minimax', name: 'MiniMax Agent', url: 'https://agent.minimax.io/', logo: 'minimax' },
  { id: 'notebooklm', name: 'NotebookLM', url: 'https://notebooklm.google.com/', logo: 'notebooklm' },
  { id: 'aistudio', name: 'AI Studio', url: 'https://aistudio.google.com/', logo: 'aistudio' },
  { id: 'githubcopilot', name: 'GitHub Copilot', url: 'https://github.com/copilot', logo: 'githubcopilot' },
  { id: 'huggingface', name: 'HuggingChat', url: 'https://huggingface.co/chat/', logo: 'huggingface' },
  { id: 'poe', name: 'Poe', url: 'https://poe.com/', logo: 'poe' },
  { id: 'you', name: 'You.com', url: 'https://you.com/', logo: 'you' },
  { id: 'duck', name: 'Duck.ai', url: 'https://duck.ai/', logo: 'duck' },
  { id: 'genspark', name: 'Genspark', url: 'https://www.genspark.ai/', logo: 'genspark' },
  { id: 'felo', name: 'Felo', url: 'https://felo.ai/', logo: 'felo' },
  { id: 'flowith', name: 'Flowith', url: 'https://flowith.io/', logo: 'flowith' },
  { id: 'monica', name: 'Monica', url: 'https://monica.im/', logo: 'monica' },
  { id: 'abacus', name: 'Abacus', url: 'https://apps.abacus.ai/chatllm', logo: 'abacus' },
  { id: 'coze', name: 'Coze', url: 'https://www.coze.com/', logo: 'coze' },
  { id: 'dify', name: 'Dify', url: 'https://cloud.dify.ai/', logo: 'dify' },
  { id: 'bolt', name: 'Bolt', url: 'https://bolt.new/', logo: 'bolt' },
  { id: 'doubao', name: '豆包', url: 'https://www.doubao.com/chat/', logo: 'doubao', supportedRegions },
  {
    id: 'yuanbao',
    name: '腾讯元宝',
    url: 'https://yuanbao.tencent.com/chat',
    logo: 'yuanbao',
    supportedRegions,
  },
  { id: 'wenxin', name: '文心一言', url: 'https://yiyan.baidu.com/', logo: 'wenxin', supportedRegions },
  { id: 'zhipu', name: '智谱清言', url: 'https://chatglm.cn/', logo: 'zhipu', supportedRegions },
  { id: 'metaso', name: '秘塔 AI 搜索', url: 'https://metaso.cn/', logo: 'metaso', supportedRegions },
  {
    id: 'xinghuo',
    name: '讯飞星火',
    url: 'https://xinghuo.xfyun.cn/desk',
    logo: 'xinghuo',
    supportedRegions,
  },
  { id: 'ima', name: 'ima', url: 'https://ima.qq.com/', logo: 'ima', supportedRegions },
  { id: 'namiai', name: '纳米 AI', url: 'https://www.n.cn/', logo: 'namiai', supportedRegions },
  { id: 'longcat', name: 'LongCat', url: 'https://longcat.chat/', logo: 'longcat', supportedRegions },
]
