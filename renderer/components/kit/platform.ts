interface ProcessFacts {
  platform?: string
  env?: Record<string, string | undefined>
}

/** Facts about the main process, from the bridge; absent in a page outside of the application. */
const facts = (globalThis as { runtime?: { process?: ProcessFacts } }).runtime?.process

export const platform = facts?.platform
export const isMac = platform === 'darwin'
export const isWin = platform === 'win32' || platform === 'win64'
export const isLinux = platform === 'linux'

/** Label of the delete key in menus. */
export const DELETE_KEY = isMac ? '⌘⌫' : 'Del'

/** Whether a key event means "delete": also Backspace with Ctrl or Cmd, since most Mac keyboards have no Delete key. */
export const isDeleteKey = ({
  key,
  ctrlKey,
  metaKey,
}: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey'>): boolean =>
  key === 'Delete' || (key === 'Backspace' && (ctrlKey || metaKey))
/**
 * The name of a key in shortcuts, in lower case. On keyboards with another script, such as Cyrillic, a letter key has
 * the Latin letter of its position.
 */
export function readCommandKey({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  const [letter] = (key.length === 1 && key > '~' && /(?<=^Key)[A-Z]$/.exec(code)) || [key]
  return letter.toLowerCase()
}
