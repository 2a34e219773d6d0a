/** `[text](address "title")`, also before a picture. The address has a sign that tells it from a call in code. */
const LINK = /!?\[([^\][]*)\]\((?=[^\s)]*[/:.#])(?:[^\s()]|\([^\s()]*\))*(?:\s+"[^"\n]*")?\)/g

/** Of quotes, headings and lists; emphasis and code. An underscore inside a word belongs to it. */
const SIGNS = /^[ \t]*(?:#{1,6}|>|[-+*])[ \t]+|[*`~]+|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gmu

/**
 * The two ways in which a reader may quote a Markdown text: with its signs, as it was written, and without, as it
 * is shown. Addresses behind links are in neither.
 */
export function readingsOf(markdown: string): [written: string, shown: string] {
  const written = markdown.replace(LINK, '$1')
  return [written, written.replace(SIGNS, '')]
}
