import { parseOffice } from 'officeparser/slim'

type Format = 'pptx' | 'odt' | 'ods' | 'odp' | 'rtf' | 'epub'

const WORDS_ONLY = { ignoreInternalLinks: true, generateIds: false, includeImages: 'none' } as const

/** Who wrote the document, and when, stands before it. */
const FACTS = /^---\n(?:\S.*\n|[ \t]+\S.*\n)+---\n+/

/** Presentations, OpenDocument, rich text and books. */
export async function readOffice(bytes: Uint8Array, fileType: Format): Promise<string> {
  const document = await parseOffice(bytes, { allowRemoteAssets: false, fileType })
  const { value } = await document.to('md', WORDS_ONLY)
  const text = typeof value === 'string' ? value : new TextDecoder().decode(value as Uint8Array)
  return text.replace(FACTS, '')
}
