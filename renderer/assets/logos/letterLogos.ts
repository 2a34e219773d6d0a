/**
 * Logos that are letters on a ground of their colour. Without a colour they are ink alone, dark on light and light on
 * dark. Their names stand here, apart from the drawings, since the registry knows them before anything is drawn.
 */
export interface LetterLogo {
  name: string
  color?: string
  /** Those of the name that stand out, when absent. */
  letters?: string
}

const ink = (names: Record<string, string>): Record<string, LetterLogo> =>
  Object.fromEntries(Object.entries(names).map(([key, name]) => [key, { name }]))

const colored = (names: Record<string, readonly [name: string, color: string, letters?: string]>) =>
  Object.fromEntries(
    Object.entries(names).map(([key, [name, color, letters]]): [string, LetterLogo] => [
      key,
      { name, color, ...(letters && { letters }) },
    ]),
  )

/** Of providers, services and tools. */
export const PROVIDER_LETTER_LOGOS: Readonly<Record<string, LetterLogo>> = {
  ...ink({
    'ai-studio': 'AI Studio',
    ai21: 'AI21',
    baai: 'BAAI',
    bfl: 'Black Forest Labs',
    'bolt-new': 'Bolt',
    cephalon: 'Cephalon',
    cerebras: 'Cerebras',
    composio: 'Composio',
    devv: 'Devv',
    'dolphin-ai': 'Dolphin AI',
    elevenlabs: 'ElevenLabs',
    flowith: 'Flowith',
    genspark: 'Genspark',
    'gitee-ai': 'Gitee AI',
    'github-copilot': 'GitHub Copilot',
    glama: 'Glama',
    ideogram: 'Ideogram',
    inceptionlabs: 'Inception Labs',
    inflection: 'Inflection',
    internlm: 'InternLM',
    lambda: 'Lambda',
    liquid: 'Liquid',
    macos: 'macOS',
    mineru: 'MinerU',
    'nami-ai': 'Nami AI',
    nomic: 'Nomic',
    notebooklm: 'NotebookLM',
    nousresearch: 'Nous Research',
    ocoolai: 'ocoolAI',
    poe: 'Poe',
    recraft: 'Recraft',
    relace: 'Relace',
    riverflow: 'Riverflow',
    runway: 'Runway',
    suno: 'Suno',
    'tesseract-js': 'Tesseract',
    twitter: 'X',
    vercel: 'Vercel',
    voyage: 'Voyage AI',
  }),
  ...colored({
    '302ai': ['302.AI', '#8E47FF', '302'],
    '3min-top': ['3MinTop', '#FFF0A0', '3M'],
    abacus: ['Abacus', '#000000'],
    'ai-only': ['AiOnly', '#00E5E5'],
    aihubmix: ['AiHubMix', '#006FFB'],
    alayanew: ['Alaya NeW', '#4362F5'],
    application: ['System', '#2BA471'],
    'arcee-ai': ['Arcee AI', '#008C8C'],
    baichuan: ['Baichuan', '#FF6933'],
    baidu: ['Baidu', '#2932E1'],
    'baidu-cloud': ['Baidu Cloud', '#2468F2'],
    bailian: ['Bailian', '#00EAD1'],
    bocha: ['Bocha', '#A5CCFF'],
    burncloud: ['BurnCloud', '#E25A1C'],
    bytedance: ['ByteDance', '#3C8CFF'],
    'claude-code': ['Claude Code', '#D97757'],
    cloudflare: ['Cloudflare', '#F38020'],
    coze: ['Coze', '#4D53E8'],
    dangbei: ['Dangbei', '#000000'],
    dashscope: ['DashScope', '#000000'],
    databricks: ['Databricks', '#FF3621'],
    deepcogito: ['Deep Cogito', '#4E81EE'],
    dify: ['Dify', '#0235FF'],
    dmxapi: ['DMXAPI', '#000000', 'DMX'],
    doc2x: ['Doc2X', '#7748F9'],
    dola: ['Dola', '#000000'],
    doubao: ['Doubao', '#1E37FC'],
    duck: ['DuckDuckGo', '#DE5833'],
    'essential-ai': ['Essential AI', '#0B6E4F'],
    exa: ['Exa', '#1F40ED'],
    felo: ['Felo', '#6B3EF3'],
    firecrawl: ['Firecrawl', '#FF4C00'],
    fireworks: ['Fireworks', '#5019C5'],
    gpustack: ['GPUStack', '#007BFF'],
    higress: ['Higress', '#4B7BF5'],
    hunyuan: ['Hunyuan', '#0055E9'],
    hyperbolic: ['Hyperbolic', '#594CE9'],
    ima: ['ima', '#000000'],
    infini: ['Infini-AI', '#6C3EC1'],
    intel: ['Intel', '#0071C5'],
    jimeng: ['Jimeng', '#000000'],
    jina: ['Jina', '#EB6161'],
    kling: ['Kling', '#000000'],
    kwaipilot: ['KwaiPilot', '#000000'],
    lanyun: ['Lanyun', '#2D6BFF'],
    lepton: ['Lepton', '#2D9CDB'],
    lingxi: ['Lingxi', '#000000'],
    lmstudio: ['LM Studio', '#5A47D6'],
    longcat: ['LongCat', '#29E154'],
    mcpso: ['MCP.so', '#D97706'],
    metaso: ['Metaso', '#175CD3'],
    mimo: ['Xiaomi MiMo', '#FF6900', 'Mi'],
    'minimax-agent': ['MiniMax Agent', '#E2167E'],
    mixedbread: ['Mixedbread', '#E53935'],
    modelscope: ['ModelScope', '#624AFF'],
    monica: ['Monica', '#6E3AFF'],
    n8n: ['n8n', '#EA4B71'],
    'new-api': ['New API', '#3B82F6'],
    openclaw: ['OpenClaw', '#FF4D4D'],
    'open-code-go': ['OpenCode', '#131010'],
    paddleocr: ['PaddleOCR', '#363FE5'],
    ph8: ['PH8', '#12A594', 'PH8'],
    ppio: ['PPIO', '#0062E2'],
    pulse: ['Pulse', '#00968F'],
    qiniu: ['Qiniu Cloud', '#07BEFF'],
    querit: ['Querit', '#5B5BD6'],
    'radeon-cloud': ['Radeon Cloud', '#ED1C24'],
    searxng: ['SearXNG', '#3050FF'],
    sensetime: ['SenseTime', '#5B2AD8'],
    silicon: ['SiliconFlow', '#6E29F6'],
    skywork: ['Skywork', '#4D5EFF'],
    smithery: ['Smithery', '#FF5601'],
    sophnet: ['SophNet', '#6200EE'],
    stability: ['Stability', '#E80000'],
    step: ['StepFun', '#005AFF'],
    streamlake: ['StreamLake', '#0A6CFF'],
    tavily: ['Tavily', '#468BFF'],
    'tencent-cloud-ti': ['Tencent Cloud TI', '#00A3FF'],
    'think-any': ['ThinkAny', '#2E7D5B'],
    tng: ['TNG', '#0E7490', 'TNG'],
    together: ['Together', '#0F6FFF'],
    tokenhub: ['TokenHub', '#0052D9'],
    vidu: ['Vidu', '#7A3CFF'],
    volcengine: ['Volcengine', '#006EFF'],
    wenxin: ['Wenxin', '#0A51C3'],
    'workers-ai': ['Workers AI', '#F38020'],
    xiaoyi: ['Xiaoyi', '#3C7DFF'],
    xinghuo: ['Xinghuo', '#3DC8F9'],
    xirang: ['Xirang', '#DF0428'],
    you: ['You', '#6A57FF'],
    yuanbao: ['Yuanbao', '#0DB46D'],
    'zero-one': ['01.AI', '#133426', '01'],
    zhida: ['Zhida', '#000000'],
    zhinao: ['360 Zhinao', '#006FFB', '360'],
  }),
}

/** Of makers and families of models. */
export const MODEL_LETTER_LOGOS: Readonly<Record<string, LetterLogo>> = {
  ...ink({
    ace: 'ACE',
    baai: 'BAAI',
    bilibiliindex: 'Bilibili Index',
    dolphin: 'Dolphin',
    fishaudio: 'Fish Audio',
    flux: 'FLUX',
    ideogram: 'Ideogram',
    inception: 'Inception',
    jina: 'Jina',
    liquid: 'Liquid',
    longcat: 'LongCat',
    mimo: 'MiMo',
    phind: 'Phind',
    trinity: 'Trinity',
    v0: 'v0',
    xiaomimimo: 'Xiaomi MiMo',
    yi: 'Yi',
  }),
  ...colored({
    ai360: ['360 AI', '#00A651', '360'],
    arcee: ['Arcee', '#008C8C'],
    assemblyai: ['AssemblyAI', '#2545D3'],
    baichuan: ['Baichuan', '#FF6933'],
    baiducloud: ['Baidu Cloud', '#2468F2'],
    codegeex: ['CodeGeeX', '#00E7E7'],
    cogview: ['CogView', '#4D6BFE'],
    dalle: ['DALL·E', '#10A37F', 'D·E'],
    doubao: ['Doubao', '#1E37FC'],
    essentialai: ['Essential AI', '#0B6E4F'],
    hailuo: ['Hailuo', '#FF4E6A'],
    happyhorse: ['HappyHorse', '#F59E0B'],
    jimeng: ['Jimeng', '#00A1C9'],
    kling: ['Kling', '#0B8F4D'],
    kwaipilot: ['KwaiPilot', '#FF5000'],
    ling: ['Ling', '#0D6BFF'],
    llava: ['LLaVA', '#B3261E'],
    menlo: ['Menlo', '#FF5C00'],
    microsoft: ['Microsoft', '#0078D4', 'MS'],
    nanobanana: ['Nano Banana', '#F2C500'],
    openchat: ['OpenChat', '#4B5563'],
    openrouter: ['OpenRouter', '#7624F4'],
    poolside: ['Poolside', '#0EA5A4'],
    sensenova: ['SenseNova', '#5B2AD8'],
    skywork: ['Skywork', '#4D5EFF'],
    sora: ['Sora', '#1F6FEB'],
    spark: ['Spark', '#0070F0'],
    stability: ['Stability', '#E80000'],
    stepfun: ['StepFun', '#005AFF'],
    tencent: ['Tencent', '#0052D9'],
    tii: ['TII', '#7A3CFF', 'TII'],
    upstage: ['Upstage', '#805CFB'],
  }),
}

const GPT_NAMES = `
  3.5-turbo 4 4-turbo 4-turbo-preview
  4.1 4.1-mini 4.1-nano 4.5-preview
  4o 4o-mini 4o-audio-preview 4o-mini-audio-preview 4o-realtime-preview 4o-mini-realtime-preview
  4o-search-preview 4o-mini-search-preview 4o-transcribe 4o-transcribe-diarize 4o-mini-transcribe 4o-mini-tts
  5 5-chat 5-chat-latest 5-codex 5-mini 5-nano 5-pro
  5.1 5.1-chat 5.1-chat-latest 5.1-codex 5.1-codex-max 5.1-codex-mini
  5.2 5.2-chat-latest 5.2-codex 5.2-pro 5.3-chat-latest 5.3-codex
  5.4 5.4-mini 5.4-nano 5.4-pro 5.5 5.5-pro 5.6-luna 5.6-sol 5.6-terra
  audio audio-1.5 audio-mini image-1 image-1-mini image-1.5 image-2 oss-20b oss-120b
  realtime realtime-1.5 realtime-2 realtime-2.1 realtime-2.1-mini realtime-mini realtime-translate realtime-whisper`
  .trim()
  .split(/\s+/)

/** "gpt41mini" → "4.1-mini". The family is large, so each member says which it is. */
export const GPT_LOGOS: ReadonlyMap<string, string> = new Map(
  GPT_NAMES.map((name) => [`gpt${name.replace(/[-.]/g, '')}`, name]),
)
