import WordExtractor from 'word-extractor'

/** The format before 2007. */
export async function readOldWord(bytes: Uint8Array): Promise<string> {
  const document = await new WordExtractor().extract(Buffer.from(bytes))
  return [
    document.getHeaders({ includeFooters: false }),
    document.getBody(),
    document.getTextboxes({ includeHeadersAndFooters: false }),
    document.getFootnotes(),
    document.getEndnotes(),
    document.getFooters(),
  ]
    .map((part) => part.trim())
    .filter(Boolean)
    .join('\n\n')
    .replaceAll(MAY_BREAK, '')
    .replaceAll('\u001E', '-')
}

/** What the extractor makes of a place where a word may be broken: "Verundefinedtrag". */
const MAY_BREAK = /(?<=\p{L})undefined(?=\p{L})|\u00AD/gu
