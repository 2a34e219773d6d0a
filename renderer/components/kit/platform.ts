interface ProcessFacts {
  platform?: string
  env?: Record<string, string | undefined>
}

/** What the bridge tells of the main process; absent in a page that stands alone. */
const facts = (globalThis as { runtime?: { process?: ProcessFacts } }).runtime?.process

export const platform = facts?.platform
export const isMac = platform === 'darwin'
export const isWin = platform === 'win32' || platform === 'win64'
export const isLinux = platform === 'linux'

/** As menus write the key that removes something from a list. */
export const DELETE_KEY = isMac ? '⌘⌫' : 'Del'

/** What removes something from a list; keyboards of Macs mostly lack "Delete". */
export const isDeleteKey = ({
  key,
  ctrlKey,
  metaKey,
}: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey'>): boolean =>
  key === 'Delete' || (key === 'Backspace' && (ctrlKey || metaKey))
/**
 * The letter that a key has in shortcuts, in lower case; of other keys their name. Keyboards of other scripts write none
 * of the Latin letters, and have them where ours do.
 */
export function readCommandKey({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  const [letter] = (key.length === 1 && key > '~' && /(?<=^Key)[A-Z]$/.exec(code)) || [key]
  return letter.toLowerCase()
}
