const SCHEMES = ['http:', 'https:', 'mailto:', 'obsidian:']
/** Opens the privacy pages of the system settings. */
const MAC_SETTINGS = 'x-apple.systempreferences:'
const EDITORS = ['vscode:', 'cursor:', 'zed:']

/** An editor may be asked to open a file; its other addresses reach extensions and are refused. */
const isEditorFile = (url: URL) => EDITORS.includes(url.protocol) && url.host === 'file'

const runsOnMac = () => navigator.platform.startsWith('Mac')

/** Why an address must not be handed to the system's default program, or null when it may. */
export function whyUnsafeExternalUrl(text: string, onMac = runsOnMac()): string | null {
  const url = URL.parse(text)
  if (!url) return 'Blocked openExternal for invalid URL'
  const isSafe =
    SCHEMES.includes(url.protocol) || (onMac && url.protocol === MAC_SETTINGS) || isEditorFile(url)
  return isSafe ? null : `Blocked openExternal for untrusted URL scheme: ${url.protocol}`
}

/**
 * The one test for all ways out of the application: links in pages, the bridge, the navigation guards. It lets
 * nothing through that could start a local program.
 */
export const isSafeExternalUrl = (text: string): boolean => whyUnsafeExternalUrl(text) === null

export const isWebAddress = (text: string): boolean => /^https?:/i.test(text) && URL.canParse(text)
