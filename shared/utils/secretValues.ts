import { SECRET_NAME, secretsInAddresses } from './addressSecrets'

/**
 * Secrets by their value. Names tell little ("X-Team-Pass"), and services repeat what they refuse in spellings of their
 * own. What the database keeps sealed is remembered here, so that no log and no stored error shows it.
 */

/** Replacing a shorter one would tear texts apart that have nothing to do with it. */
const MIN_LENGTH = 6
const MAX_REMEMBERED = 2000
const JSON_DEPTH = 3

/** Sealed records also hold what isn't secret: words, numbers, versions, addresses, paths, packages, switches and media types. */
const PLAIN_NAME = /^(?:id|label|name|scope|type)$|^allowed_|_(?:method|type)$/i
const PLAIN_VALUE =
  /^(?:[a-z]+(?:[ ._/-][a-z]+)*(?:-\d)?|[\d .:,-]+|https?:\/\/[^@?]+|(?:[.~]{0,2}|[a-z]:)[\\/].*|[\w.+-]+@[\w.-]+|@[\w.-]+\/[\w.-]+(?:@[\w.-]+)?|--?[a-z-]+)$/i

/** Services of this computer take any word for a key, such as "ollama" or "lm-studio": it hides nothing, and stands in many texts. */
export const isAnyWord = (key: string): boolean =>
  key.length < 12 && /^(?:[a-z]+(?:[ _-][a-z]+)*|\d+)$/i.test(key)

interface Spellings {
  plain: string[]
  base64: string[]
}
const remembered = new Map<string, Spellings>()

/** Takes the secrets out of a record, wherever they are in it; a text alone is one. */
export function rememberSecrets(value: unknown, name = 'secret'): void {
  if (typeof value === 'object' && value !== null) {
    const isList = Array.isArray(value)
    for (const [key, member] of Object.entries(value)) rememberSecrets(member, isList ? name : key)
    return
  }
  if (typeof value !== 'string' || value.length < MIN_LENGTH || remembered.has(value)) return
  for (const secret of secretsInAddresses(value)) remember(secret)
  if (PLAIN_NAME.test(name) || (!SECRET_NAME.test(name) && PLAIN_VALUE.test(value))) return
  remember(value)
}

function remember(value: string): void {
  if (value.length < MIN_LENGTH || remembered.has(value)) return
  if (remembered.size >= MAX_REMEMBERED) remembered.delete(remembered.keys().next().value!)
  remembered.set(value, spellingsOf(value))
}

export const hideRememberedSecrets = (text: string, hidden: string): string => {
  for (const spellings of remembered.values()) text = hideSpellings(text, spellings, hidden)
  return text
}

/** What replaces these values in a text, also in addresses, in JSON and in base64. */
export function hiderOf(values: readonly string[], hidden = '***'): (text: string) => string {
  const known = values
    .filter((value) => value.length >= MIN_LENGTH)
    .toSorted((a, b) => b.length - a.length)
    .map(spellingsOf)
  return (text) => known.reduce((rest, spellings) => hideSpellings(rest, spellings, hidden), text)
}

function hideSpellings(text: string, { plain, base64 }: Spellings, hidden: string): string {
  for (const spelling of plain) if (text.includes(spelling)) text = text.replaceAll(spelling, hidden)
  for (const core of base64) {
    if (!text.includes(core)) continue
    const whole = new RegExp(`[\\w+/-]*${core.replaceAll('+', '\\+')}[\\w+/-]*={0,2}`, 'g')
    text = text.replace(whole, hidden)
  }
  return text
}

function spellingsOf(value: string): Spellings {
  // A tool's answer is JSON in a text of JSON, and a trace of it JSON once more.
  const asJson = [value]
  while (asJson.length <= JSON_DEPTH) asJson.push(JSON.stringify(asJson.at(-1)).slice(1, -1))
  // Forms encode more signs than addresses do.
  const inForms = new URLSearchParams({ '': value }).toString().slice(1)
  const plain = [...asJson, encodeURIComponent(value.toWellFormed()), inForms]
  // Within a longer text it begins at any of three places, and shares its first and last letter with its neighbours.
  const cores = [0, 1, 2].map((offset) => {
    const bytes = new TextEncoder().encode(' '.repeat(offset) + value)
    const encoded = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
    return encoded.slice(Math.ceil((offset * 4) / 3), Math.floor((bytes.length * 4) / 3))
  })
  const inAddresses = cores.map((core) => core.replaceAll('+', '-').replaceAll('/', '_'))
  return { plain: [...new Set(plain)], base64: [...new Set([...cores, ...inAddresses])] }
}
