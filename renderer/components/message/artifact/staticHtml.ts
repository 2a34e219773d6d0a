/** What may stand before a page's first element. To browsers "<!-->" is a whole comment, and "--!>" ends one. */
const PREAMBLE = /^\uFEFF?(?:\s*(?:<!--(?:-?>|[^]*?--!?>)|<!doctype[^>]*>|<\?[^>]*>))*/i
const POLICY = `<meta http-equiv="Content-Security-Policy" content="script-src 'none'">`

/** The page with a rule that lets none of its scripts run. */
export const withoutScripts = (html: string): string => html.replace(PREAMBLE, (start) => start + POLICY)
