import { hideRememberedSecrets } from './secretValues'

/** Keys and passwords inside a text, such as an answer that repeats the key it refuses, with what stays before them. */
const SECRETS: readonly [pattern: RegExp, kept: '$1' | ''][] = [
  // "Bearer authentication required" holds none.
  [/\b((?:bearer|basic)\s+)(?:(?=[^\s\d]*\d)[\w.~+/=-]{8,}|[\w.~+/=-]{20,})/gi, '$1'],
  [/([?&][\w-]*(?:key|token|secret|password|signature)=)[^&#\s"']+/gi, '$1'],
  // As JSON, also inside a text of JSON, such as the arguments of a tool: there a backslash stands before each quote.
  [
    /((\\{0,3})"[\w-]*(?:api[-_]?key|token|secret|password|authorization|cookie)\2"\s*:\s*\2")(?!\2")[^]+?(?=(?<!\\)\2"|$)/gi,
    '$1',
  ],
  // As a header or a setting, where "password: required" holds none. Without a bound, each place would look for a
  // digit in all that follows, and a long answer could stop the program for minutes.
  [
    /((?:api[-_]?key|token|secret|password|authorization|cookie)\s*[:=]\s*)(?:(?=[^\s\d]{0,40}\d)[\w.~+/=-]{8,}|[\w.~+/=-]{20,})/gi,
    '$1',
  ],
  [/(:\/\/)[^\s/?#"]+(?=@)/g, '$1'],
  [/\b(?:sk|pk|rk|ghp|gho|xox[abp]|xai|gsk|hf)[-_][\w-]{12,}/g, ''],
  [/\bAIza[\w-]{20,}/g, ''],
]

/** For texts that are logged, stored or shown. */
export const hideSecrets = (text: string, hidden = '***'): string =>
  SECRETS.reduce(
    (rest, [pattern, kept]) => rest.replace(pattern, kept + hidden),
    hideRememberedSecrets(text, hidden),
  )
