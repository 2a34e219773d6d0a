/** The two know nothing of each other's companies. */
export const FEISHU_DOMAINS = {
  feishu: 'agent.channels.feishu.domainFeishu',
  lark: 'agent.channels.feishu.domainLark',
} as const
