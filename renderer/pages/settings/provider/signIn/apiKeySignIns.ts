import { isRecord } from '@shared/utils/isRecord'

import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

type SetKey = (key: string) => void

/** Opens the service's page, on which people sign in, and hands on the key that they get there. */
type SignInFlow = (page: string, setKey: SetKey) => Promise<void>

const WINDOW =
  'toolbar=no,location=no,status=no,menubar=no,scrollbars=yes,resizable=yes,alwaysOnTop=yes,alwaysRaised=yes'

/** The service's pages open beside the application, or in the browser if they don't talk with it. */
export const openAccountPage = (url: string, [width, height] = [900, 700], name = 'oauth'): Window | null =>
  window.open(url, name, `width=${width},height=${height},${WINDOW}`)

/** What ends the wait for an answer, by service: a person who starts again has left the earlier page. */
const waits = new Map<string, () => void>()

function waitAnew(service: string, stop: () => void): void {
  waits.get(service)?.()
  waits.set(service, stop)
}

/**
 * The service's page posts the key to the page that opened it. Only that window counts, and only while the service is
 * in it: whatever page it moves on to could plant a key of its own.
 */
function signInOverMessages(
  service: string,
  readKey: (data: unknown) => string | null | Promise<string | null>,
  windowName?: string,
): SignInFlow {
  return async (page, setKey) => {
    const popup = openAccountPage(page, [720, 720], windowName)
    if (!popup) throw new Error('The window could not be opened')
    const onMessage = async ({ source, origin, data }: MessageEvent<unknown>) => {
      if (source !== popup || !isSameService(origin, page)) return
      const key = await readKey(data)
      if (!key) return
      window.removeEventListener('message', onMessage)
      popup.close()
      setKey(key)
    }
    waitAnew(service, () => window.removeEventListener('message', onMessage))
    window.addEventListener('message', onMessage)
  }
}

/** Services sign people in on one host and show their keys on another of the same domain. */
export function isSameService(origin: string, page: string): boolean {
  const [from, to] = [URL.parse(origin), new URL(page)]
  if (from?.origin === to.origin) return true
  const domainOf = ({ hostname }: URL) => hostname.split('.').slice(-2).join('.')
  return from?.protocol === 'https:' && to.protocol === 'https:' && domainOf(from) === domainOf(to)
}

const readText = (value: unknown, name: string): string | null => {
  const text = isRecord(value) ? value[name] : undefined
  return typeof text === 'string' ? text : null
}
const readSecretKey = (data: unknown) => (Array.isArray(data) ? readText(data[0], 'secretKey') : null)

const oauthWithSiliconFlow = signInOverMessages('silicon', readSecretKey)
const oauthWithAiOnly = signInOverMessages('aionly', readSecretKey, 'login')
const oauthWith302AI = signInOverMessages('302ai', (data) =>
  isRecord(data) ? readText(data['data'], 'apikey') : null,
)

/** Its answer is encrypted; what opens it stays in the main process. */
const oauthWithAihubmix: SignInFlow = (page, setKey) => {
  const expected = `${new URL(page).searchParams.get('client_id')}_callback`
  const readKey = async (data: unknown) => {
    if (readText(data, 'key') !== expected) return null
    const { data: answer } = data as Record<string, unknown>
    const [iv, encryptedData] = [readText(answer, 'iv'), readText(answer, 'encryptedData')]
    if (!iv || !encryptedData) return null
    try {
      return await ipcApi.request('oauth.read_answer', { providerId: 'aihubmix', iv, encryptedData })
    } catch (error) {
      tellFailure(error, 'settings.provider.oauth.error', '[oauthWithAihubmix] error')
      return null
    }
  }
  return signInOverMessages('aihubmix', readKey)(page, setKey)
}

/** Its page opens in the browser, which comes back over a link of ours with a code for the key. */
export const oauthWithPPIO: SignInFlow = async (page, setKey) => {
  const state = crypto.randomUUID()
  openAccountPage(`${page}&state=${state}`, [720, 720])
  const { promise, resolve } = Promise.withResolvers<URLSearchParams>()
  const stop = ipcApi.on('navigation.protocol_data', ({ url }) => {
    // Other sign-ins come back over links that name them, and any page can open one like ours.
    const { host, searchParams } = new URL(url)
    if (host === '' && searchParams.get('state') === state) resolve(searchParams)
  })
  waitAnew('ppio', stop)
  const searchParams = await promise
  stop()
  const code = searchParams.get('code')
  if (!code) throw new Error('No authorization code received')
  const key = await ipcApi.request('oauth.read_answer', { providerId: 'ppio', code })
  if (key) setKey(key)
}

export const API_KEY_OAUTH_LAUNCHERS: Readonly<Record<string, SignInFlow>> = {
  silicon: oauthWithSiliconFlow,
  aihubmix: oauthWithAihubmix,
  ppio: oauthWithPPIO,
  '302ai': oauthWith302AI,
  aionly: oauthWithAiOnly,
}
