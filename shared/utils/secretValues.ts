import { SECRET_NAME, secretsInAddresses } from './addressSecrets'

/**
 * Recognises secrets by their value. Names tell little ("X-Team-Pass"), and services repeat rejected keys in encodings
 * of their own. What the database stores encrypted is remembered here, so that no log and no stored error contains it.
 */

/** Shortest secret that is masked: shorter ones also occur within unrelated words. */
const MIN_LENGTH = 6
const MAX_REMEMBERED = 2000
const JSON_DEPTH = 3

/**
 * Encrypted records also contain values that are not secret: words, numbers, versions, addresses, paths, packages,
 * switches and media types.
 */
const PLAIN_NAME = /^(?:id|label|name|scope|type)$|^allowed_|_(?:method|type)$/i
const PLAIN_VALUE =
  /^(?:[a-z]+(?:[ ._/-][a-z]+)*(?:-\d)?|[\d .:,-]+|https?:\/\/[^@?]+|(?:[.~]{0,2}|[a-z]:)[\\/].*|[\w.+-]+@[\w.-]+|@[\w.-]+\/[\w.-]+(?:@[\w.-]+)?|--?[a-z-]+)$/i

/**
 * Whether a key is an ordinary word. Services on this computer accept any, such as "ollama" or "lm-studio": it protects
 * nothing, and occurs in many texts.
 */
export const isAnyWord = (key: string): boolean =>
  key.length < 12 && /^(?:[a-z]+(?:[ _-][a-z]+)*|\d+)$/i.test(key)

interface Spellings {
  plain: string[]
  base64: string[]
}
const remembered = new Map<string, Spellings>()

/** Remembers the secrets in a record, at any depth; a string alone is one itself. */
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

/** Creates a function that masks these values in a text, also in URLs, in JSON and in Base64. */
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
  // A tool result is JSON within a JSON string, and a trace of it encodes that once more.
  const asJson = [value]
  while (asJson.length <= JSON_DEPTH) asJson.push(JSON.stringify(asJson.at(-1)).slice(1, -1))
  // Forms encode more characters than URLs do.
  const inForms = new URLSearchParams({ '': value }).toString().slice(1)
  const plain = [...asJson, encodeURIComponent(value.toWellFormed()), inForms]
  // Base64 of a secret within a longer text depends on its offset (modulo 3), and its outermost characters also encode
  // the neighbouring bytes, so they are cut off.
  const cores = [0, 1, 2].map((offset) => {
    const bytes = new TextEncoder().encode(' '.repeat(offset) + value)
    const encoded = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
    return encoded.slice(Math.ceil((offset * 4) / 3), Math.floor((bytes.length * 4) / 3))
  })
  const inAddresses = cores.map((core) => core.replaceAll('+', '-').replaceAll('/', '_'))
  return { plain: [...new Set(plain)], base64: [...new Set([...cores, ...inAddresses])] }
}
