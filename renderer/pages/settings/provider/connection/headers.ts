type Json = string | number | boolean | null | unknown[]

type HeadersDraft = { ok: true; headers: Record<string, string> } | { ok: false }

/** Nothing at all clears the headers. */
export function parseHeadersJsonDraft(raw: string): HeadersDraft {
  if (!raw.trim()) return { ok: true, headers: {} }
  let parsed: unknown
  try {
    parsed = JSON.parse(raw)
  } catch {
    return { ok: false }
  }
  if (typeof parsed !== 'object' || parsed === null || Array.isArray(parsed)) return { ok: false }
  const headers = new Map<string, string>()
  for (const [typed, value] of Object.entries(parsed) as [string, Json][]) {
    const name = typed.trim()
    if (!name) continue
    if (typeof value === 'object' && value !== null) return { ok: false }
    headers.set(name, value === null ? '' : String(value))
  }
  return { ok: true, headers: Object.fromEntries(headers) }
}

/** The name of the first header that no request can carry. */
export const findUnsendableHeader = (headers: Record<string, string>): string | undefined =>
  Object.keys(headers).find((name) => {
    try {
      new Headers([[name, headers[name]!]])
      return false
    } catch {
      return true // The page names it.
    }
  })

interface HeaderRow {
  id: string
  name: string
  value: string
}

export const headersToRows = (headers: Record<string, string> = {}): HeaderRow[] =>
  Object.entries(headers).map(([name, value]) => ({ id: crypto.randomUUID(), name, value }))

export const rowsToHeadersObject = (rows: readonly HeaderRow[]): Record<string, string> =>
  Object.fromEntries(rows.filter(({ name }) => name.trim()).map(({ name, value }) => [name.trim(), value]))
