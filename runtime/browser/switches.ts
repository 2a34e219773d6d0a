import { getLocale } from '../instance/system'

export interface SwitchOptions {
  profile: string
  proxyPort: number
  headless: boolean
  debugPort?: number
  /** Switches of the application's own; a name may come several times. */
  extra: [name: string, value?: string][]
}

/** The browser shows our windows and does nothing on its own account: no first steps, no updates, no calls home. */
const QUIET = [
  'no-startup-window',
  'no-first-run',
  'no-default-browser-check',
  'hide-crash-restore-bubble',
  // It would talk of its profile, of which nobody knows, when a newer browser had used it.
  'noerrdialogs',
  'disable-background-networking',
  'disable-component-update',
  'disable-default-apps',
  'disable-search-engine-choice-screen',
  'disable-sync',
  'disable-quic',
  // Not "gaia-url": for that one the browser warns the user in every window.
  'gaia-config-contents={"urls":{"gaia_url":{"url":"http://127.0.0.1:1"}}}',
  'gcm-checkin-url=http://127.0.0.1:1',
  'gcm-registration-url=http://127.0.0.1:1',
  'gcm-mcs-endpoint=127.0.0.1:1',
]

/** The system would ask for the password of a key store that holds nothing of ours. */
const WITHOUT_KEY_STORE = ['password-store=basic', 'use-mock-keychain']

/** On Windows, Edge and in an administrator's terminal also Chrome would start anew, and lose the pipe at that. */
export const NO_SECOND_THOUGHTS = ['edge-skip-compat-layer-relaunch', 'do-not-de-elevate']

const UNWANTED_FEATURES = [
  'AimEnabled',
  // With it the browser forgets what it has compiled, and our pages start a quarter of a second later.
  'BackgroundResourceFetch',
  // It looks for televisions in the network, for which macOS and Windows ask the person.
  'MediaRouter',
  'NavigationPredictor',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PreconnectToSearch',
  // Connections to this computer, and all of ours are such, would fail now and then.
  'TcpPortRandomizationWin',
  'Translate',
  // A whole page for the address bar, which no window of ours has.
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'WebUIOmniboxPopup',
  'msForceBrowserSignIn',
]

/** What pages store reaches the disk after a second, not after five and more: it should survive a crash. */
const CAREFUL = ['enable-aggressive-domstorage-flushing']

/** Covered windows would stop drawing and their timers would slow down. */
const ALWAYS_AWAKE = [
  'disable-background-timer-throttling',
  'disable-backgrounding-occluded-windows',
  'disable-renderer-backgrounding',
]

/** Without a display there is no mouse either, and pages would show at all times what people see under the pointer. */
const HEADLESS = [
  'headless',
  'blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
]

/**
 * What pages hear as the person's language. On Linux the browser's translations are often a package of their own, and
 * without it every page would hear English.
 */
function languageSwitches(): string[] {
  if (process.platform !== 'linux') return []
  const { baseName, language } = new Intl.Locale(getLocale())
  return [`accept-lang=${[...new Set([baseName, language])].join()}`]
}

export const isRoot = process.getuid?.() === 0

export function switchesFor({ profile, proxyPort, headless, debugPort, extra }: SwitchOptions): string[] {
  const merged = new Map<string, string | undefined>([['disable-features', UNWANTED_FEATURES.join()]])
  for (const [name, value] of extra) {
    const before = merged.get(name)
    // The browser takes only the last of several lists.
    merged.set(name, before && value && name.endsWith('-features') ? `${before},${value}` : value)
  }
  const own = [...merged].map(([name, value]) => (value === undefined ? name : `${name}=${value}`))
  return [
    'remote-debugging-pipe',
    `user-data-dir=${profile}`,
    `proxy-server=http://127.0.0.1:${proxyPort}`,
    'proxy-bypass-list=<-loopback>',
    // Lets the window helper in (see windows/zoom.ts); only the pipe can use it.
    'enable-unsafe-extension-debugging',
    ...QUIET,
    ...WITHOUT_KEY_STORE,
    ...NO_SECOND_THOUGHTS,
    ...ALWAYS_AWAKE,
    ...CAREFUL,
    ...languageSwitches(),
    ...(headless ? HEADLESS : []),
    ...(debugPort === undefined ? [] : [`remote-debugging-port=${debugPort}`]),
    // The browser refuses to run as root with its sandbox; only root goes without.
    ...(isRoot ? ['no-sandbox'] : []),
    ...own,
  ].map((name) => `--${name}`)
}
