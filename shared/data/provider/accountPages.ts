/**
 * Pages of model services where users sign in, top up their account and see its bills. They open as windows of the
 * application, since the sign-in page returns an API key to the page that opened it.
 */
export const ACCOUNT_PAGES = {
  silicon: {
    signIn: 'https://account.siliconflow.cn/oauth',
    charge: 'https://cloud.siliconflow.cn/expensebill',
    bills: 'https://cloud.siliconflow.cn/bills',
  },
  aihubmix: {
    signIn: 'https://console.aihubmix.com/token',
    charge: 'https://console.aihubmix.com/topup',
    bills: 'https://console.aihubmix.com/statistics',
  },
  '302ai': { signIn: 'https://dash.302.ai/sso/login', charge: 'https://dash.302.ai/charge' },
  aionly: { signIn: 'https://maas.aiionly.com/login' },
}

const addresses = Object.values(ACCOUNT_PAGES).flatMap((pages): string[] => Object.values(pages))

export const isAccountPage = (url: string): boolean => addresses.some((address) => url.startsWith(address))
