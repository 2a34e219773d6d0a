/**
 * The keys of shortcuts. A binding is a list of tokens, modifiers first: ["CommandOrControl", "Shift", "C"]. The
 * tokens are those that the desktop's shortcut registration understands when they are joined by "+".
 */
export type ShortcutBinding = string[]

/**
 * Modifiers, in the order in which a binding lists them. "CommandOrControl" is Command on macOS and Control elsewhere.
 */
const MODIFIERS = ['CommandOrControl', 'Command', 'Ctrl', 'Alt', 'AltGr', 'Shift', 'Meta']
const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'.split('')
const DIGITS = '0123456789'.split('')
const FUNCTION_KEYS = Array.from({ length: 12 }, (_, index) => `F${index + 1}`)
const KEYPAD = ['numadd', 'numsub']
const NAMED_KEYS =
  'Escape Space Tab Enter Backspace Delete Insert Home End PageUp PageDown Up Down Left Right'.split(' ')
/** Punctuation keys, without "+", which joins the tokens of an accelerator. */
const SIGNS = ",./;'[]\\`-=".split('')

const TOKENS: ReadonlySet<string> = new Set(
  [MODIFIERS, LETTERS, DIGITS, FUNCTION_KEYS, KEYPAD, NAMED_KEYS, SIGNS].flat(),
)
const tokenByLowerCase = new Map([...TOKENS].map((token) => [token.toLowerCase(), token]))

const keyAliases: Readonly<Record<string, string>> = {
  CmdOrCtrl: 'CommandOrControl',
  Mod: 'CommandOrControl',
  Cmd: 'Command',
  Control: 'Ctrl',
  Option: 'Alt',
  AltGraph: 'AltGr',
  Super: 'Meta',
  Win: 'Meta',
  Windows: 'Meta',
  Esc: 'Escape',
  Return: 'Enter',
  Del: 'Delete',
  Ins: 'Insert',
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
  Spacebar: 'Space',
  Plus: '=',
}

/** Tokens by `KeyboardEvent.code`; `normalizeShortcutToken` handles letters and digits. */
const domCodeToToken: Readonly<Record<string, string>> = {
  NumpadAdd: 'numadd',
  NumpadSubtract: 'numsub',
  NumpadEnter: 'Enter',
  Minus: '-',
  Equal: '=',
  Comma: ',',
  Period: '.',
  Slash: '/',
  Semicolon: ';',
  Quote: "'",
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Backquote: '`',
  ControlLeft: 'Ctrl',
  ControlRight: 'Ctrl',
  ShiftLeft: 'Shift',
  ShiftRight: 'Shift',
  AltLeft: 'Alt',
  AltRight: 'Alt',
  MetaLeft: 'Meta',
  MetaRight: 'Meta',
}

const isShortcutToken = (text: string): boolean => TOKENS.has(text)
export const isShortcutModifier = (text: string): boolean => MODIFIERS.includes(text)
const isShortcutFunctionKey = (text: string): boolean => FUNCTION_KEYS.includes(text)
const isShortcutBinding = (binding: readonly string[]): boolean => binding.every(isShortcutToken)

/** The token that a text stands for: a token in any letter case, another name of it, or a key code. */
function normalizeShortcutToken(text: string): string | undefined {
  const name = text.trim()
  if (isShortcutToken(name)) return name
  const [, physicalKey] = /^(?:Key([A-Z])|(?:Digit|Numpad)(\d))$/.exec(name)?.filter(Boolean) ?? []
  return (
    (Object.hasOwn(keyAliases, name) ? keyAliases[name] : undefined) ??
    tokenByLowerCase.get(name.toLowerCase()) ??
    (Object.hasOwn(domCodeToToken, name) ? domCodeToToken[name] : undefined) ??
    physicalKey
  )
}

/** Brings a binding into one form, so that equal combinations give equal lists. Unknown keys are left out. */
export function normalizeShortcutBinding(binding: readonly string[]): ShortcutBinding {
  const tokens = [...new Set(binding.flatMap((text) => normalizeShortcutToken(text) ?? []))]
  const modifiers = MODIFIERS.filter((modifier) => tokens.includes(modifier))
  return [...modifiers, ...tokens.filter((token) => !isShortcutModifier(token))]
}

/** Whether a person may choose the combination: a modifier and a key, or a function key or Escape alone. */
export function isValidShortcut(binding: readonly string[]): boolean {
  if (!isShortcutBinding(binding) || new Set(binding).size < binding.length) return false
  const modifiers = binding.filter(isShortcutModifier).length
  if (modifiers > 0) return modifiers < binding.length
  const [only, ...more] = binding
  return only !== undefined && !more.length && (only === 'Escape' || isShortcutFunctionKey(only))
}

/** Whether two bindings are the same combination. "Command" on macOS and "Ctrl" elsewhere equal "CommandOrControl". */
export function shortcutBindingMatches(
  left: readonly string[],
  right: readonly string[],
  platform?: string,
): boolean {
  const primary = platform === 'darwin' ? 'Command' : 'Ctrl'
  const comparable = (binding: readonly string[]) =>
    normalizeShortcutBinding(
      normalizeShortcutBinding(binding).map((token) => (token === primary ? 'CommandOrControl' : token)),
    ).join('+')
  return comparable(left) === comparable(right)
}

/** The binding as an accelerator, the format in which the desktop registers shortcuts. */
export const getCommandAccelerator = (binding: readonly string[]): string => binding.join('+')

// ---- names of keys for display --------------------------------------------------------------------------

const DISPLAY: Readonly<Record<string, [onMac: string, elsewhere: string]>> = {
  ctrl: ['⌃', 'Ctrl'],
  control: ['⌃', 'Ctrl'],
  command: ['⌘', 'Win'],
  cmd: ['⌘', 'Win'],
  commandorcontrol: ['⌘', 'Ctrl'],
  alt: ['⌥', 'Alt'],
  altgr: ['AltGr', 'AltGr'],
  shift: ['⇧', 'Shift'],
  meta: ['⌘', 'Win'],
  // The key that zooms in is known by its plus, and on many keyboards bears no other character.
  '=': ['+', '+'],
}

export function formatKeyDisplay(token: string, isMac: boolean): string {
  const lowerCase = token.toLowerCase()
  if (Object.hasOwn(DISPLAY, lowerCase)) return DISPLAY[lowerCase]![isMac ? 0 : 1]
  return token.charAt(0).toUpperCase() + lowerCase.slice(1)
}

export const formatShortcutBinding = (
  binding: readonly string[],
  isMac: boolean,
  printed?: PrintedKeys,
): string => nameKeys(binding, isMac, printed).join(isMac ? '' : '+')

/** Names of the keys for display; empty for a combination that the keyboard can't produce. */
export const nameKeys = (binding: readonly string[], isMac: boolean, printed?: PrintedKeys): string[] =>
  binding.some((token) => isZoomKey(printed?.get(token)))
    ? []
    : binding.map((token) => formatKeyDisplay(printed?.get(token) ?? token, isMac))

/** Characters printed on the keys of the user's keyboard, by token. Keys without an entry show their token. */
export type PrintedKeys = ReadonlyMap<string, string>

/** `layout` is the browser's keyboard map: key codes and the characters that they produce. */
export function readPrintedKeys(layout: Iterable<[code: string, letter: string]>): PrintedKeys {
  const printed = new Map<string, string>()
  for (const [code, letter] of layout) {
    const token = convertKeyToAccelerator(code)
    // Shortcuts with plus and minus go by the character, not by the position of the key.
    if (!token || token === '=' || token === '-' || token === letter.toUpperCase()) continue
    // Keyboards for other scripts bear Latin letters too, and all bear digits, so these show their token.
    const isTold = /^\p{Script=Latin}$|^[!-~]$/u.test(letter) && !DIGITS.includes(token)
    if (isTold || isZoomKey(letter)) printed.set(token, letter)
  }
  return printed
}

const isZoomKey = (letter: string | undefined): boolean => letter === '+' || letter === '-'

// ---- keyboard events ------------------------------------------------------------------------------------

export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

/**
 * The key beside the modifiers, by its physical position, so that shortcuts survive other layouts. Plus and minus go by
 * their character: everybody zooms with these, and each layout has them elsewhere.
 */
function getEventKeyToken({ code, key }: Pick<KeyPress, 'code' | 'key'>): string | undefined {
  if (isZoomKey(key) && !code.startsWith('Numpad')) return key === '+' ? '=' : '-'
  const token = convertKeyToAccelerator(code) ?? convertKeyToAccelerator(key)
  return token === undefined || isShortcutModifier(token) ? undefined : token
}

/** Converts the `code` or the `key` of a keyboard event into a token. */
const convertKeyToAccelerator = (name: string): string | undefined =>
  name ? normalizeShortcutToken(name) : undefined

export function getShortcutBindingFromKeyboardEvent(event: KeyPress, platform?: string): ShortcutBinding {
  const isMac = platform === 'darwin'
  return normalizeShortcutBinding([
    ...((isMac ? event.metaKey : event.ctrlKey) ? ['CommandOrControl'] : []),
    ...(isMac && event.ctrlKey ? ['Ctrl'] : []),
    ...(!isMac && event.metaKey ? [platform ? 'Meta' : 'CommandOrControl'] : []),
    ...(event.altKey ? ['Alt'] : []),
    ...(event.shiftKey ? ['Shift'] : []),
    ...[getEventKeyToken(event) ?? []].flat(),
  ])
}
