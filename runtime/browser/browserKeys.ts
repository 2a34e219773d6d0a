/**
 * Runs in every page before its own scripts: a browser has keys that open its history, its downloads or a question
 * whether to delete all data, and none of that belongs to an application. Pages may use each of them: to their scripts
 * a press looks as if nobody had taken it yet. The source text is sent there, so it may use nothing outside of itself.
 */
export function withholdBrowserKeys(): void {
  const isMac = navigator.platform.startsWith('Mac')

  /** Those for editing, zoom, the whole screen and for closing a window stay. */
  function isForBrowser({ key, code, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
    if (altKey) return false // On many keyboards it writes signs, together with Ctrl as well.
    if (/^F([1357]|12)$/.test(key) || (key === 'F4' && ctrlKey)) return true
    if (key === 'Escape') return shiftKey
    if (!(isMac ? metaKey : ctrlKey)) return false
    if (key === 'Delete' || (isMac && key === 'Backspace')) return shiftKey
    // Keyboards of other scripts have the keys where the Latin ones have them.
    const [letter] = /^[a-z]$/i.exec(key) ?? /(?<=^Key)[A-Z]$/.exec(code) ?? []
    const kept = shiftKey ? 'uvwz' : isMac ? 'abchimqvwxz' : 'abcimqvwxyz'
    return letter !== undefined && !kept.includes(letter.toLowerCase())
  }

  const withhold = (event: KeyboardEvent) => {
    if (!event.isTrusted || !isForBrowser(event)) return
    event.preventDefault()
    let isTaken = false
    Object.defineProperties(event, {
      defaultPrevented: { get: () => isTaken },
      preventDefault: { value: () => void (isTaken = true) },
    })
  }
  addEventListener('keydown', withhold, true)
}
