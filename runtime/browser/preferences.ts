import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'

import { reportError } from '../errors'

interface Preferences {
  [name: string]: unknown
}

/** What a browser offers on its own account and an application's window has no use for. */
const QUIET: Preferences = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { enable_spellchecking: false },
  credentials_enable_service: false,
  // A window without a toolbar has no place for it: it would lie half outside.
  download_bubble: { partial_view_enabled: false },
  // "Never": a page could else give away what it knows in the name of a host to connect to, whatever its policy.
  net: { network_prediction_options: 2 },
  // It would put the page's address on the paper, which says nothing to anybody.
  printing: { print_header_footer: false },
  profile: { password_manager_enabled: false },
  // Whoever types would make it fetch a dictionary from its maker, even while it checks nothing.
  spellcheck: { dictionaries: [], dictionary: '' },
  translate: { enabled: false },
  // Calls would go past the proxy, and look up names at that.
  webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
}

/** Lies beside the browser's own files, which it writes anew when it ends. */
const WISHES = 'Wishes.json'

const HELD_MS = 1_000
const PAUSE = new Int32Array(new SharedArrayBuffer(4))

/** Puts the stored preferences right while no browser uses the profile; what else it keeps there stays. */
export function preparePreferences(profile: string): void {
  const file = path.join(profile, 'Default', 'Preferences')
  try {
    const stored = read(file)
    const wanted = merge(merge(stored, QUIET), read(path.join(profile, WISHES)))
    if (!isDeepStrictEqual(stored, wanted)) replace(file, wanted)
  } catch (error) {
    reportError(error, 'preparing the preferences of the browser') // It starts without them.
  }
}

/** Counts from the next start of the browser on. */
export function wishForSpellCheck(profile: string, on: boolean, languages: readonly string[]): void {
  wish(profile, {
    browser: { enable_spellchecking: on || undefined },
    // Without the old name for a single one, and without any here, the browser chooses by its own language.
    spellcheck: on ? { dictionaries: languages, dictionary: null } : undefined,
  })
}

/** Counts from the next start of the browser on: what a window shows until its page is there, and the browser's menus. */
export function wishForTheme(profile: string, isDark: boolean): void {
  wish(profile, { browser: { theme: { color_scheme2: isDark ? 2 : 1 } } })
}

/**
 * Counts from the next start of the browser on, so that its first window opens right. The browser itself remembers
 * a zoom in this form, which nobody has promised to keep: not understood, it does no harm.
 */
export function wishForZoom(profile: string, host: string, factor: number): void {
  const zoom_level = Math.log(factor) / Math.log(1.2)
  // The browser has no entry for pages in their own size.
  const level = factor === 1 ? null : { last_modified: '13400000000000000', zoom_level }
  wish(profile, { partition: { per_host_zoom_levels: { x: { [host]: level } } } })
}

/** Undefined stands for a wish that is taken back. */
function wish(profile: string, changes: Preferences): void {
  const file = path.join(profile, WISHES)
  const stored = read(file)
  const wishes = amend(stored, changes)
  if (Object.keys(wishes).length === 0) rmSync(file, { force: true })
  else if (!isDeepStrictEqual(stored, wishes)) replace(file, wishes)
}

/** Nothing when the file is damaged or was never there. */
function read(file: string): Preferences {
  try {
    const content: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isObject(content) ? content : {}
  } catch (error) {
    if (error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw error
  }
}

function replace(file: string, content: Preferences): void {
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 })
  const unfinished = `${file}.new`
  writeFileSync(unfinished, JSON.stringify(content), { mode: 0o600 })
  // On Windows a virus scanner may just look into the file, and without it calls would go past the proxy.
  for (const giveUpAt = performance.now() + HELD_MS; ; Atomics.wait(PAUSE, 0, 0, 50)) {
    try {
      return renameSync(unfinished, file)
    } catch (error) {
      if (process.platform !== 'win32' || performance.now() > giveUpAt) throw error
    }
  }
}

/** Leaves no empty groups behind. */
function amend(stored: Preferences, changes: Preferences): Preferences {
  const amended = { ...stored }
  for (const [name, change] of Object.entries(changes)) {
    const before = stored[name]
    const value = isObject(change) ? amend(isObject(before) ? before : {}, change) : change
    if (value === undefined || (isObject(value) && Object.keys(value).length === 0)) delete amended[name]
    else amended[name] = value
  }
  return amended
}

/** Null stands for what is to go. */
function merge(stored: Preferences, wishes: Preferences): Preferences {
  const merged = { ...stored }
  for (const [name, wish] of Object.entries(wishes)) {
    const before = merged[name]
    if (wish === null) {
      delete merged[name]
      continue
    }
    const value = isObject(wish) ? merge(isObject(before) ? before : {}, wish) : wish
    // The browser keeps no empty groups: with one, its file would have to be written at each start.
    const isNothing = before === undefined && isObject(value) && Object.keys(value).length === 0
    if (!isNothing) merged[name] = value
  }
  return merged
}

const isObject = (value: unknown): value is Preferences =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
