/**
 * The keys of Google's service accounts, in the shapes in which people paste them: with escaped line breaks, on one
 * line, or without the lines around them.
 */
const LABEL = 'PRIVATE KEY'
const BEGIN = `-----BEGIN ${LABEL}-----`
const END = `-----END ${LABEL}-----`
const ANY_BOUNDARY = /-----(?:BEGIN|END)[A-Z0-9]*-----/g

export function normalizeVertexCredentials(credentials: Record<string, string> = {}): {
  privateKey?: string
  clientEmail?: string
} {
  const privateKey = credentials['privateKey'] ?? credentials['private_key']
  const clientEmail = credentials['clientEmail'] ?? credentials['client_email']
  return {
    ...(privateKey !== undefined && { privateKey }),
    ...(clientEmail !== undefined && { clientEmail }),
  }
}

export function formatPrivateKey(key: unknown): string {
  const text = requireKey(key)
  return wrapKey(hasBoundaries(text) ? readPem(text) : readBase64(text))
}

export function requireKey(key: unknown): string {
  if (typeof key !== 'string' || !key) throw new Error('Private key must be a non-empty string')
  return key.replaceAll('\\n', '\n')
}

export const hasBoundaries = (text: string): boolean => text.includes(BEGIN) && text.includes(END)

/** The key alone, whatever stood around it. */
export const stripBoundaries = (text: string): string => text.replace(/\s+/g, '').replace(ANY_BOUNDARY, '')

export const wrapKey = (base64: string): string =>
  [BEGIN, ...(base64.match(/.{1,64}/g) ?? []), END].join('\n')

function readPem(text: string): string {
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  const begin = lines.indexOf(BEGIN)
  const end = lines.indexOf(END, begin)
  const content = begin < 0 || end < 0 ? '' : lines.slice(begin + 1, end).join('')
  if (!content) throw new Error('Invalid PEM format: missing BEGIN/END markers or key content')
  return content
}

function readBase64(text: string): string {
  const content = stripBoundaries(text)
  if (!content) throw new Error('Private key content is empty after cleaning')
  if (/[^A-Za-z0-9+/=]/.test(content))
    throw new Error('Private key contains invalid characters (not valid Base64)')
  return content
}
