import type JSZip from 'jszip'

/** Who wrote a letter, and its account, often stand in the margins of the pages alone. */
export async function takeInMargins(xml: string, archive: JSZip): Promise<string> {
  const [header, footer] = [await readMargin(archive, 'header'), await readMargin(archive, 'footer')]
  const end = xml.lastIndexOf('</w:body>')
  if (end < 0 || !(header || footer)) return xml
  return (xml.slice(0, end) + footer + xml.slice(end)).replace(/<w:body>/, (start) => start + header)
}

const WORDS = /<w:(?:tab|br)\/>|<w:t(?:\s[^>]*)?>[^<]*<\/w:t>/g

/** Each line once: the first page and the others may have the same. */
async function readMargin(archive: JSZip, name: 'header' | 'footer'): Promise<string> {
  const lines = new Set<string>()
  for (const part of archive.file(new RegExp(String.raw`^word/${name}\d*\.xml$`))) {
    // Word has a tab of its own for the middle and the right.
    const xml = (await part.async('string')).replace(/<w:ptab\b[^>]*>/g, '<w:tab/>')
    // Older programs find a text box a second time, in a form of theirs.
    for (const line of xml.replace(/<mc:Fallback>[^]*?<\/mc:Fallback>/g, '').split('</w:p>')) {
      const isNumberOfPage = /\bPAGE\b/.test(line)
      if (!isNumberOfPage) lines.add(line.match(WORDS)?.join('') ?? '')
    }
  }
  return [...lines].map((words) => words && `<w:p><w:r>${words}</w:r></w:p>`).join('')
}
