const SCHEMES = ['http:', 'https:', 'mailto:', 'obsidian:']
/** URL scheme that opens the privacy pages of the macOS settings. */
const MAC_SETTINGS = 'x-apple.systempreferences:'
const EDITORS = ['vscode:', 'cursor:', 'zed:']

/** Whether a URL asks an editor to open a file. Its other URLs reach extensions, and are refused. */
const isEditorFile = (url: URL) => EDITORS.includes(url.protocol) && url.host === 'file'

const runsOnMac = () => navigator.platform.startsWith('Mac')

/** Why a URL must not be opened with the system's default program; null when it may. */
export function whyUnsafeExternalUrl(text: string, onMac = runsOnMac()): string | null {
  const url = URL.parse(text)
  if (!url) return 'Blocked openExternal for invalid URL'
  const isSafe =
    SCHEMES.includes(url.protocol) || (onMac && url.protocol === MAC_SETTINGS) || isEditorFile(url)
  return isSafe ? null : `Blocked openExternal for untrusted URL scheme: ${url.protocol}`
}

/**
 * Whether a URL may be opened outside the application. Links in pages, the bridge and the navigation guards all use
 * this check, which refuses whatever could start a local program.
 */
export const isSafeExternalUrl = (text: string): boolean => whyUnsafeExternalUrl(text) === null

export const isWebAddress = (text: string): boolean => /^https?:/i.test(text) && URL.canParse(text)
