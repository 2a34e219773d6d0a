import { hideRememberedSecrets } from '@shared/utils/secretValues'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('OutputSanitizer')

const REDACTED = '[REDACTED]'

const SECRET_PATTERNS: readonly [name: string, pattern: RegExp, kept?: string][] = [
  // One that has no end yet is hidden to the end of the text.
  [
    'pem-private-key',
    /-----BEGIN (?:(?:RSA|EC|OPENSSH|DSA|ENCRYPTED) )?PRIVATE KEY-----[^]*?(?:-----END (?:[A-Z]+ )?PRIVATE KEY-----|$)/g,
  ],
  ['aws-access-key', /\bAKIA[A-Z0-9]{16}\b/g],
  ['aws-secret-key', /(aws_secret_access_key\s*[=:]\s*)[\w/+=]{40}/gi, '$1'],
  ['bearer-token', /Bearer\s+[\w.~+/-]+=*(?:\s|$)/g],
  [
    'key-value-secret',
    /(?:api[_-]?key|api[_-]?secret|secret[_-]?key|password|passwd|access[_-]?token|client[_-]?secret|token)\s*[=:]\s*["']?[^\s"']{16,}["']?/gi,
  ],
  ['github-pat', /\bghp_[A-Za-z0-9]{36,}\b/g],
  ['anthropic-key', /\bsk-ant-[\w-]{20,}/g],
  ['openai-key', /\bsk-(?:proj-)?[\w-]{20,}/g],
  ['ssh-key-content', /\bAAAA(?=[A-Za-z0-9+/]*[a-z])(?=[A-Za-z0-9+/]*\d)[A-Za-z0-9+/]{96,}={0,2}/g],
]

/** What leaves for a chat carries no key: neither one that looks like it, nor any that the program keeps itself. */
export function sanitizeChannelOutput(text: string): { text: string; redacted: boolean } {
  const found: string[] = []
  let clean = hideRememberedSecrets(text, REDACTED)
  if (clean !== text) found.push('own-secret')
  for (const [name, pattern, kept = ''] of SECRET_PATTERNS) {
    const before = clean
    clean = clean.replace(pattern, kept + REDACTED)
    if (clean !== before) found.push(name)
  }
  for (const pattern of found) logger.warn('Redacted sensitive content from channel output', { pattern })
  return { text: clean, redacted: found.length > 0 }
}

/**
 * A text that still grows. Its last word may be the beginning of a key, too short yet to be known as one, and is held
 * back until it is complete.
 */
export const sanitizePartialOutput = (text: string): string =>
  sanitizeChannelOutput(text.replace(LAST_WORD, '').replace(NAME_BEFORE, '')).text

// Both are only tried where a word begins: data without blanks would hold up the program with every piece of an answer.
const LAST_WORD = /(?<![!-~])[!-~]+$/
/** Of what comes next: "password: ". */
const NAME_BEFORE = /(?:(?<![\w-])[\w-]+\s*[=:]\s*["']?|\bBearer\s+)$/
