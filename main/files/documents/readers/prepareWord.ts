import { hex } from 'dingbat-to-unicode'
import type JSZip from 'jszip'

/** By the ids of their styles, which each language names otherwise. */
export type HeadingLevels = ReadonlyMap<string, number>

/**
 * officeparser looks at each paragraph of a Word document alone, and knows no symbol fonts and no reading aids. So the numbering
 * that a paragraph has from its style is written into it, and what else would be missing becomes text.
 */
export async function prepareWord(archive: JSZip): Promise<HeadingLevels> {
  const numbering = await archive.file('word/numbering.xml')?.async('string')
  if (numbering)
    archive.file('word/numbering.xml', numbering.replace(/<w:lvl\b[^]*?<\/w:lvl>/g, markHanNumbers))

  const source = await archive.file('word/styles.xml')?.async('string')
  if (source) archive.file('word/styles.xml', source.replace(STYLE, leaveLooksOut))
  const styles = [...(source ?? '').matchAll(STYLE)]
  const numbers = new Map(
    styles.map(([style, id]) => [id, /<w:numPr>[^]*?<\/w:numPr>/.exec(style)?.[0] ?? '']),
  )
  for (const part of archive.file(/^word\/(?:document|footnotes|endnotes)\d*\.xml$/)) {
    const xml = (await part.async('string'))
      .replace(/<w:pPr>\s*<w:pStyle w:val="([^"]*)"\s*\/>[^]*?<\/w:pPr>/g, (own, id: string) =>
        own.includes('<w:numPr>') ? own : own.replace('/>', `/>${numbers.get(id) ?? ''}`),
      )
      // A list that is none.
      .replace(/<w:numPr>(?:\s*<w:ilvl [^>]*>)?\s*<w:numId w:val="0"\s*\/>\s*<\/w:numPr>/g, '')
      .replace(/<w:ruby>[^]*?<w:rubyBase>([^]*?)<\/w:rubyBase>\s*<\/w:ruby>/g, '</w:r>$1<w:r>')
      .replace(
        /<w:sym w:font="([^"]*)" w:char="(?:F0)?([^"]*)"\s*\/>/g,
        (_, font: string, char: string) => `<w:t>${hex(font, char)?.string ?? ''}</w:t>`,
      )
    archive.file(part.name, mendFormulas(xml))
  }
  return new Map(
    styles.flatMap(([style, id = '']) => {
      const level = /<w:name w:val="heading (\d)"/i.exec(style)?.[1]
      return level ? [[id, Number(level)]] : []
    }),
  )
}

const STYLE = /<w:style\b[^>]*w:styleId="([^"]*)"[^]*?<\/w:style>/g

/** By the others all words of a heading would be bold once more, and those of programs; reading hundreds of them takes its time. */
const leaveLooksOut = (style: string): string =>
  /<w:name w:val="(?:Strong|Emphasis)"/.test(style) ? style : ''

/** Fills places in formulas. */
export const NO_WIDTH = '\u200B'

const mendFormulas = (xml: string): string =>
  xml
    // The lines of a system would run into each other.
    .replace(/<m:eqArr>[^]*?<\/m:eqArr>/g, (system) =>
      system.replaceAll('&amp;', '').replace(/<\/m:e>\s*(?=<m:e>)/g, '<m:r><m:t>, </m:t></m:r>$&'),
    )
    // "¹⁴C" would be left out.
    .replace(/<m:sPre>([^]*?<\/m:sup>)([^]*?)<\/m:sPre>/g, '<m:sSubSup>$1</m:sSubSup>$2')
    // All accents but one kind of bar would be hats.
    .replace(/(?<=<m:chr m:val=")[\u0305\u203E\u00AF]/g, '\u0304')
    // Without a bracket it would be the usual one.
    .replace(/(?<=<m:(?:beg|end)Chr m:val=")(?=")/g, NO_WIDTH)

// ---- "第三条", as laws are quoted ---------------------------------------------------------------------------------

/** Characters that no font has. */
const [BEGIN, END] = ['\uF8F7', '\uF8F8']

const markHanNumbers = (level: string): string =>
  /<w:numFmt w:val="(?:chinese|japanese|taiwanese)/.test(level)
    ? level.replace(/%\d/g, `${BEGIN}$&${END}`)
    : level

const HAN_DIGITS = '零一二三四五六七八九'

export const writeHanNumbers = (label: string): string =>
  label.replace(new RegExp(`${BEGIN}(\\d+)${END}`, 'g'), (_, digits: string) => {
    const [tens, ones] = [Math.floor(Number(digits) / 10), Number(digits) % 10]
    if (tens > 9) return digits
    return `${tens > 1 ? HAN_DIGITS[tens] : ''}${tens > 0 ? '十' : ''}${ones > 0 ? HAN_DIGITS[ones] : ''}`
  })
