import { hideRememberedSecrets } from './secretValues'

/**
 * Patterns of keys and passwords within a text, such as an error that repeats the rejected key. "$1" keeps the text
 * before the secret.
 */
const SECRETS: readonly [pattern: RegExp, kept: '$1' | ''][] = [
  // "Bearer authentication required" contains no key.
  [/\b((?:bearer|basic)\s+)(?:(?=[^\s\d]*\d)[\w.~+/=-]{8,}|[\w.~+/=-]{20,})/gi, '$1'],
  [/([?&][\w-]*(?:key|token|secret|password|signature)=)[^&#\s"']+/gi, '$1'],
  // In JSON, also within a JSON string, such as the arguments of a tool: there each quote is escaped by backslashes.
  [
    /((\\{0,3})"[\w-]*(?:api[-_]?key|token|secret|password|authorization|cookie)\2"\s*:\s*\2")(?!\2")[^]+?(?=(?<!\\)\2"|$)/gi,
    '$1',
  ],
  // In a header or a setting; "password: required" contains none. The lookahead is bounded: otherwise it would scan all
  // that follows for a digit at each position, and a long answer could block the program for minutes.
  [
    /((?:api[-_]?key|token|secret|password|authorization|cookie)\s*[:=]\s*)(?:(?=[^\s\d]{0,40}\d)[\w.~+/=-]{8,}|[\w.~+/=-]{20,})/gi,
    '$1',
  ],
  [/(:\/\/)[^\s/?#"]+(?=@)/g, '$1'],
  [/\b(?:sk|pk|rk|ghp|gho|xox[abp]|xai|gsk|hf)[-_][\w-]{12,}/g, ''],
  [/\bAIza[\w-]{20,}/g, ''],
]

/** Masks keys and passwords in texts that are logged, stored or shown. */
export const hideSecrets = (text: string, hidden = '***'): string =>
  SECRETS.reduce(
    (rest, [pattern, kept]) => rest.replace(pattern, kept + hidden),
    hideRememberedSecrets(text, hidden),
  )
