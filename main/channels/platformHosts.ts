/**
 * Where the platforms are reached. A company may have a server of its own between, and a test a stand-in: the
 * environment variable of the same name takes the address's place.
 */
const HOSTS = {
  /** Where platforms can read whose bot this is. */
  BOT_WEBSITE_URL: 'https://vorelith.example',
  DISCORD_API_URL: 'https://discord.com',
  SLACK_API_URL: 'https://slack.com',
  TELEGRAM_API_URL: 'https://api.telegram.org',
  FEISHU_API_URL: 'https://open.feishu.cn',
  FEISHU_ACCOUNTS_URL: 'https://accounts.feishu.cn',
  LARK_API_URL: 'https://open.larksuite.com',
  LARK_ACCOUNTS_URL: 'https://accounts.larksuite.com',
  QQ_API_URL: 'https://api.sgroup.qq.com',
  QQ_TOKEN_URL: 'https://bots.qq.com',
  WECHAT_API_URL: 'https://ilinkai.weixin.qq.com',
  WECHAT_CDN_URL: 'https://novac2c.cdn.weixin.qq.com',
}

/** Without a slash at its end. */
export const hostOf = (name: keyof typeof HOSTS): string =>
  (process.env[name] || HOSTS[name]).replace(/\/+$/, '')
