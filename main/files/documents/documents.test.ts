import { rmSync, mkdtempSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { utils, write } from '@e965/xlsx'
import { Document, HeadingLevel, Packer, Paragraph, Table, TableCell, TableRow } from 'docx'
import { zip } from '@tests/support/zip'
import iconv from 'iconv-lite'
import { describe, expect, it } from 'vitest'

import { joinWords, toLetters } from './readers/pdf'
import { joinLines } from './readers/printedLines'
import { unwrap } from './readers/wrappedLines'
import { readDocument } from './readDocument'

const HELVETICA = '<</Type/Font /Subtype/Type1 /BaseFont/Helvetica>>'
/** Every reader of PDF files must know such a font, since the file doesn't hold it. */
const SONG = `<</Type/Font /Subtype/Type0 /BaseFont/STSong-Light /Encoding/GBK-EUC-H
  /DescendantFonts[<</Type/Font /Subtype/CIDFontType0 /BaseFont/STSong-Light
  /CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>>>]>>`

/** One page for each text; in Chinese the text stands between "<" and ">", as the bytes of GBK. */
function makePdf(texts: string[], trailer = '', font = HELVETICA): Buffer {
  const pages = texts.map((text, index) => {
    const content = `BT /F 12 Tf 20 20 Td ${text.startsWith('<') ? text : `(${text})`} Tj ET`
    const page = 10 + index * 2
    return `${page} 0 obj <</Type/Page /Parent 2 0 R /MediaBox[0 0 200 50] /Contents ${page + 1} 0 R
      /Resources<</Font<</F 3 0 R>>>>>> endobj
      ${page + 1} 0 obj <</Length ${content.length}>> stream\n${content}\nendstream endobj`
  })
  const kids = texts.map((_, index) => `${10 + index * 2} 0 R`)
  return Buffer.from(`%PDF-1.4
    1 0 obj <</Type/Catalog /Pages 2 0 R>> endobj
    2 0 obj <</Type/Pages /Kids[${kids.join(' ')}] /Count ${kids.length}>> endobj
    3 0 obj ${font} endobj
    ${pages.join('\n')}
    trailer <</Root 1 0 R ${trailer}>>\n%%EOF`)
}

/** A form on a page without any text of its own. */
function filledForm(): Buffer {
  const field = (name: string, facts: string) => `<</Subtype/Widget /Rect[0 0 9 9] /T(${name}) ${facts}>>`
  const fields = [
    field('f1', '/TU(Surname) /FT/Tx /V(Okafor)'),
    field('PIN', '/FT/Tx /Ff 8192 /V(1234)'),
    field('Notes', '/FT/Tx /V()'),
    field('Country', '/FT/Ch /Ff 131072 /Opt[[(DE)(Germany)][(FR)(France)]] /V(FR)'),
    field('Smoker', '/FT/Btn /V/Off /AS/Off'),
    field('Member', '/FT/Btn /V/Yes /AS/Yes'),
    '<</Subtype/FreeText /Rect[0 0 90 20] /DA(/Helv 9 Tf) /Contents(Paid in May)>>',
  ]
  const page = makePdf(['']).toString('latin1')
  return Buffer.from(page.replace('/MediaBox', `/Annots[${fields.join('')}] /MediaBox`), 'latin1')
}

/** As Writer prints a line whose font lacks the vowels, one of them with an accent as a letter of its own. */
function lettersOfTwoFonts(): Buffer {
  const vowels = '/G 12 Tf 1 0 0 1 27.3 20 Tm [(uo) 400 (`) -1846 (a)] TJ'
  const line = `T) Tj [-1112 (ng t) -556 (i)] TJ ${vowels} /F 7 Tf 1 0 0 1 70 24 Tm (2`
  const font = HELVETICA.replace('>>', ' /Encoding<</Differences[96 /gravecomb]>>>>')
  return Buffer.from(makePdf([line]).toString().replace('/Font<<', `/Font<</G ${font}`))
}

/** The vowel "i" stands before its letter, and in the text behind it. */
function hindi(): Buffer {
  const font = HELVETICA.replace('>>', ' /Encoding<</Differences[97 /uni0915 /uni093F]>>>>')
  const line = ') Tj /G 12 Tf /Span<</ActualText<FEFF0915093F>>>BDC (ba) Tj EMC (a'
  return Buffer.from(makePdf([line]).toString().replace('/Font<<', `/Font<</G ${font}`))
}

/** Words run from the right: "a (b) 5", where signs and figures are of another font than the letters. */
function hebrew(): Buffer {
  const font = HELVETICA.replace('>>', ' /Encoding<</Differences[97 /afii57664 /afii57665]>>>>')
  const letters = '/G 12 Tf 1 0 0 1 64 20 Tm [(b) -1000 (a)] TJ'
  const line = `) Tj ${letters} /F 12 Tf 1 0 0 1 50 20 Tm [(5) -300 (\\))] TJ 1 0 0 1 71 20 Tm (\\(`
  return Buffer.from(makePdf([line]).toString().replace('/Font<<', `/Font<</G ${font}`))
}

const cell = (text: string) => new TableCell({ children: [new Paragraph(text)] })
const makeWord = () =>
  Packer.toBuffer(
    new Document({
      sections: [
        {
          children: [
            new Paragraph({ text: 'Plan', heading: HeadingLevel.HEADING_1 }),
            new Table({
              rows: [
                new TableRow({ children: [cell('Name'), cell('Price')] }),
                new TableRow({ children: [cell('a|b'), cell('')] }),
              ],
            }),
          ],
        },
      ],
    }),
  )

/** Its parts are quoted by their numbers, which Word counts through the whole text. */
function contract(): Promise<Buffer> {
  const item = (text: string, level: number, reference = 'parts') =>
    new Paragraph({ text, numbering: { reference, level }, heading: level ? undefined : 'Heading1' })
  const levels = [
    { level: 0, format: 'decimal', text: '§ %1' },
    { level: 1, format: 'lowerLetter', text: '%1.%2)' },
    { level: 2, format: 'decimal', text: '%3.' },
  ] as const
  const children = [
    item('Term', 0),
    item('Rent', 0),
    item('due', 1),
    new Paragraph('  in May'),
    item('paid', 1),
    item('cash', 2),
    new Paragraph('or'),
    item('card', 2),
  ]
  const numbering = { config: [{ reference: 'parts', levels: [...levels] }] }
  return Packer.toBuffer(new Document({ numbering, sections: [{ children }] }))
}

/** As Word writes it. */
function wordWithFormulas(): Buffer {
  const run = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`
  const part = (name: string, inner: string) => `<m:${name}>${inner}</m:${name}>`
  const sum = part('d', part('e', run('a|{b}')))
  const power = part('sSup', part('e', sum) + part('sup', run('2')))
  const share = part('f', `<m:fPr/>${part('num', run('1'))}${part('den', run('x_1'))}`)
  const mean = part('acc', `<m:accPr><m:chr m:val="\u0305"/></m:accPr>${part('e', run('x'))}`)
  const root = part('rad', `<m:deg/>${part('e', mean)}`)
  const bounds = '<m:naryPr><m:chr m:val="∑"/></m:naryPr>'
  const series = part('nary', bounds + part('sub', run('i')) + part('sup', run('n')) + part('e', run('i')))
  const system = part('eqArr', part('e', run('=x')) + part('e', run('y&amp;=2')))
  const reading = (base: string, aid: string) =>
    `<w:r><w:ruby><w:rubyPr/><w:rt><w:r><w:t>${aid}</w:t></w:r></w:rt><w:rubyBase><w:r><w:t>${base}</w:t></w:r></w:rubyBase></w:ruby></w:r>`
  const text = (words: string) => `<w:r><w:t xml:space="preserve">${words}</w:t></w:r>`
  const w = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
  return zip({
    '[Content_Types].xml': '<Types/>',
    'word/header1.xml': `<w:hdr ${w}><w:p>${text('IBAN DE89')}</w:p></w:hdr>`,
    'word/footer1.xml': `<w:ftr ${w}><w:p>${text('Page ')}<w:fldSimple w:instr="PAGE">${text('1')}</w:fldSimple></w:p></w:ftr>`,
    'word/document.xml':
      `<w:document ${w} ` +
      'xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"><w:body>' +
      `<w:p>${text('The angle is ')}${part('oMath', share + power)}${text('.')}</w:p>` +
      `<w:p>${part('oMathPara', part('oMath', root + series + system))}</w:p>` +
      `<w:p>${reading('東京', 'とうきょう')}${text('と')}${reading('京都', 'きょうと')}</w:p></w:body></w:document>`,
  })
}

/** Headings and their numbers come from a style, whose id is a word of the person's language. */
function wordWithStyles(): Buffer {
  const w = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
  const numbers = '<w:numPr><w:numId w:val="1"/></w:numPr>'
  const paragraph = (style: string, own: string, inner: string) =>
    `<w:p><w:pPr><w:pStyle w:val="${style}"/>${own}</w:pPr><w:r>${inner}</w:r></w:p>`
  return zip({
    '[Content_Types].xml': '<Types/>',
    'word/styles.xml': `<w:styles ${w}><w:style w:type="paragraph" w:styleId="berschrift1"><w:name w:val="heading 1"/><w:pPr>${numbers}</w:pPr><w:rPr><w:b/></w:rPr></w:style></w:styles>`,
    'word/numbering.xml':
      `<w:numbering ${w}><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:numFmt w:val="chineseCounting"/>` +
      '<w:lvlText w:val="第%1条"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>',
    'word/document.xml':
      `<w:document ${w}><w:body>${paragraph('berschrift1', '', '<w:t>租金</w:t>')}` +
      paragraph('berschrift1', '<w:numPr><w:numId w:val="0"/></w:numPr>', '<w:t>附件</w:t>') +
      paragraph('Normal', '', '<w:sym w:font="Wingdings" w:char="F0FE"/><w:t> paid</w:t>') +
      '</w:body></w:document>',
  })
}

function makeSheets(bookType: 'xlsx' | 'biff8' | 'ods'): Buffer {
  const sheet = utils.aoa_to_sheet([
    ['Name', 'Price'],
    ['Tea', 12.5],
  ])
  sheet.AZ50 = { t: 's', v: 'far away' }
  sheet['!ref'] = 'A1:AZ50'
  const book = utils.book_new()
  utils.book_append_sheet(book, sheet, 'Prices')
  return write(book, { type: 'buffer', bookType }) as Buffer
}

const sheetOfNumbers = () => {
  const sheet = utils.aoa_to_sheet([[4006381333931, 0.1 + 0.2]])
  sheet.F1 = { t: 'e', v: 23 }
  for (const [at, z] of ['m/d/yy', 'dd/mm/yyyy', 'dd.mm.yyyy hh:mm'].entries()) {
    sheet[`${'CDE'[at]}1`] = { t: 'n', v: at === 2 ? 46086.5625 : 46086, z }
  }
  sheet['!ref'] = 'A1:F1'
  return write({ SheetNames: ['Stock'], Sheets: { Stock: sheet } }, { type: 'buffer' }) as Buffer
}

const sheetFromPortugal = () => {
  const sheet = utils.aoa_to_sheet([['2026-041', 1234.5, 1234.5, 0.23]])
  for (const [at, z] of [
    '[$-816]@',
    String.raw`#,##0.00\ [$€-816]`,
    '[$-816]#,##0.00',
    String.raw`[$-816]0\ %`,
  ].entries())
    (sheet[`${'ABCD'[at]}1`] as { z: string }).z = z
  return write({ SheetNames: ['Faturas'], Sheets: { Faturas: sheet } }, { type: 'buffer' }) as Buffer
}

const notebook = () => {
  const outputs = [{ text: ['1\n'] }, { data: { 'image/png': 'iVBORw0KGgo=' } }]
  const cells = [
    { cell_type: 'markdown', source: ['# Fit\n'] },
    { cell_type: 'code', source: 'print(1)', outputs },
  ]
  return Buffer.from(JSON.stringify({ cells }))
}

const presentation = () => {
  const slide = (text: string) =>
    `<p:sld xmlns:p="p" xmlns:a="a"><p:cSld><p:spTree><p:sp><p:txBody><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:txBody></p:sp></p:spTree></p:cSld></p:sld>`
  return zip({
    '[Content_Types].xml': '<Types/>',
    'ppt/presentation.xml': '<p:presentation xmlns:p="p"/>',
    'ppt/slides/slide1.xml': slide('First slide'),
    'ppt/slides/slide2.xml': slide('Second slide'),
  })
}

/** With who wrote it in the margin of its pages. */
const openDocument = () =>
  zip({
    mimetype: 'application/vnd.oasis.opendocument.text',
    'meta.xml':
      '<office:document-meta xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" ' +
      'xmlns:dc="http://purl.org/dc/elements/1.1/"><office:meta><dc:creator>Ann</dc:creator></office:meta>' +
      '</office:document-meta>',
    'styles.xml':
      '<office:document-styles xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" ' +
      'xmlns:style="urn:oasis:names:tc:opendocument:xmlns:style:1.0" ' +
      'xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0"><office:styles><text:outline-style>' +
      '<text:outline-level-style text:level="1" style:num-format="I" style:num-suffix="."/></text:outline-style>' +
      '</office:styles><office:master-styles>' +
      '<style:master-page style:name="Standard"><style:header><text:p>Ann &amp; Sons</text:p></style:header>' +
      '<style:footer><text:p>Page <text:page-number>1</text:page-number></text:p></style:footer></style:master-page>' +
      '</office:master-styles></office:document-styles>',
    'content.xml':
      '<office:document-content xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" ' +
      'xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0"><office:body><office:text>' +
      '<text:h text:outline-level="1">Heading</text:h><text:p>Some words</text:p>' +
      '</office:text></office:body></office:document-content>',
  })

/** With its words twice, and a file. */
const mail = () =>
  Buffer.from(
    `From: Ann <a@b.c>
Subject: =?UTF-8?Q?Gr=C3=B6?= =?iso-8859-1?B?3w==?=
 =?UTF-8?Q?e?=
Content-Type: multipart/mixed; boundary="a"

--a
Content-Type: multipart/alternative; boundary=b

--b

12 EUR
--b
Content-Type: text/html; charset=windows-1252
Content-Transfer-Encoding: quoted-printable

<p>12 =
=80</p>
--b
Content-Type: text/calendar; method=REQUEST

BEGIN:VCALENDAR
--b--
--a
Content-Type: application/pdf
Content-Disposition: attachment; filename*=UTF-8''M%C3%A4rz.pdf

--a--`,
  )

const book = () =>
  zip({
    mimetype: 'application/epub+zip',
    'META-INF/container.xml':
      '<container><rootfiles><rootfile full-path="book.opf" media-type="application/oebps-package+xml"/></rootfiles></container>',
    'book.opf':
      '<package><metadata/><manifest><item id="a" href="a.xhtml" media-type="application/xhtml+xml"/></manifest>' +
      '<spine><itemref idref="a"/></spine></package>',
    'a.xhtml': '<html><body><h1>Chapter</h1><p>The vixen sleeps</p></body></html>',
  })

describe('the text of a document', () => {
  it.each<[string, () => Buffer | Promise<Buffer>, string | RegExp]>([
    ['pdf', () => makePdf(['First page', 'Second page']), 'First page\n\nSecond page'],
    [
      'pdf',
      () => makePdf([`<${Buffer.from(iconv.encode('你好世界', 'gbk')).toString('hex')}>`], '', SONG),
      '你好世界',
    ],
    ['pdf', lettersOfTwoFonts, 'Tuo\u0300ng tai²'],
    ['pdf', hindi, 'किक'],
    ['pdf', hebrew, 'א (ב) 5'],
    ['pdf', filledForm, 'Paid in May\nSurname: Okafor\nCountry: France\nMember: Yes'],
    ['docx', makeWord, /^# Plan\n\n\| Name \| Price \|\s*\n\|---\|---\|\n\| a\\\|b \|\s+\|$/],
    ['doc', makeWord, /^# Plan/],
    [
      'docx',
      contract,
      '# § 1 Term\n\n# § 2 Rent\n\n-   2.a) due\n\n  in May\n\n-   2.b) paid\n    1.  cash\n\nor\n\n2.  card',
    ],
    [
      'docx',
      wordWithFormulas,
      'IBAN DE89\n\nThe angle is $\\frac{1}{x\\_1}{(a\\vert \\{b\\})}^2$.\n\n$$\\sqrt{\\bar{x}}\\sum_i^ni=x, y=2$$\n\n東京と京都',
    ],
    ['docx', wordWithStyles, '# 第一条 租金\n\n# 附件\n\n🗹 paid'],
    ['xlsx', () => makeSheets('xlsx'), /^## Prices\n\nName\tPrice\nTea\t12.5\n\t+far away$/],
    ['xls', () => makeSheets('biff8'), /^## Prices\n\nName\tPrice\nTea\t12.5/],
    // No empty cell is left out: the others would stand in wrong columns.
    ['ods', () => makeSheets('ods'), /^## Prices\n\nName\tPrice\nTea\t12.5\n\t+far away$/],
    ['xls', () => Buffer.from('<html><table><tr><td>Tea<td>\u20AC</table>'), /^\| Tea \| € \|/],
    [
      'xls',
      () => Buffer.from('Prices\nName;Size;Price\nTea;1;12,5'),
      'Prices\nName\tSize\tPrice\nTea\t1\t12,5',
    ],
    ['xls', () => Buffer.from(iconv.encode('Name\tPrice', 'utf-16le', { addBOM: true })), 'Name\tPrice'],
    ['xlsx', sheetFromPortugal, '## Faturas\n\n2026-041\t1,234.50 €\t1,234.50\t23%'],
    [
      'xlsx',
      sheetOfNumbers,
      '## Stock\n\n4006381333931\t0.3\t2026-03-05\t2026-03-05\t2026-03-05 13:30\t#REF!',
    ],
    ['pptx', presentation, 'First slide\n\n---\n\nSecond slide'],
    ['odt', openDocument, 'Ann & Sons\n\n# I. Heading\n\nSome words'],
    ['ipynb', notebook, '# Fit\n\n```python\nprint(1)\n```\n\n```\n1\n```'],
    ['ipynb', () => Buffer.from('<<<<<<< HEAD\n{"cells": ['), '<<<<<<< HEAD\n{"cells": ['],
    ['eml', mail, 'Subject: Größe\nFrom: Ann <a@b.c>\n\n12 €\n\nAttachments: März.pdf'],
    [
      'eml',
      () => Buffer.from('Content-Type: message/rfc822\n\nSubject: Trip\n\n9:15'),
      'Subject: Trip\n\n9:15',
    ],
    ['epub', book, /^# Chapter\s+The vixen sleeps$/],
    ['rtf', () => Buffer.from('{\\rtf1\\ansi Rich {\\b text}\\line here\\par}'), 'Rich **text**  \nhere'],
    [
      'rtf',
      () =>
        Buffer.from(
          "{\\rtf1\\ansi {\\listtext\\pard\\plain \\u167\\'a7 2\\tab}Rent\\par {\\listtext\\u9679\\'3f\\tab}cash\\par}",
        ),
      '§ 2 Rent\n\n-   cash',
    ],
    ['doc', () => Buffer.from('{\\rtf1\\ansi Really rich text\\par}'), 'Really rich text'],
    [
      'html',
      () =>
        Buffer.from(
          '<title>x</title><style>p{}</style><h2>Menu</h2><ul><li>Soup<li>Bread</ul><script>1</script>',
        ),
      /^## Menu\n\n-\s+Soup\n-\s+Bread$/,
    ],
    [
      'csv',
      () => Buffer.from(iconv.encode('Straße;Größe\n"a;b";"12,50"\n', 'windows-1252')),
      'Straße\tGröße\na;b\t12,50',
    ],
  ])('of the format %s', async (ext, make, text) => {
    const read = await readDocument(await make(), { ext })
    if (typeof text === 'string') expect(read).toBe(text)
    else expect(read).toMatch(text)
  })

  it('is read from a file by its own extension', async () => {
    const folder = mkdtempSync(path.join(os.tmpdir(), 'documents-'))
    writeFileSync(path.join(folder, 'a.PDF'), makePdf(['From a file']))
    expect(await readDocument(path.join(folder, 'a.PDF'))).toBe('From a file')
    rmSync(folder, { recursive: true })
  })

  it.each([
    // As Chromium prints it: the shapes of the letters, from the left.
    [['PDF', ' ', '34', ' ', '\uFE94', '\uFEEA', '\uFE92', '\uFE9F'], 'جبهة PDF 34'],
    [['!', '(', '٢٥', ')', ' ', 'ول', '\uFEF7', 'ا'], 'الأول (٢٥)!'],
    [['.', 'Word (2021)', ' ', ':', 'עולם', ' ', 'שלום'], 'שלום עולם: Word (2021).'],
    // As Writer does: what brackets mean, and blanks beside signs of another font.
    [['.', ' ', ')', ' ', 'חדש', '(', ' ', 'Google'], 'Google (חדש).'],
    [['The ', '\uFE94', '\uFEEA', '\uFE92', '\uFE9F', ' (a).'], 'The جبهة (a).'],
    [['12', '\t', 'a lease', '\t', 'عقد'], 'عقد\ta lease\t12'],
    [['plain (text)'], 'plain (text)'],
  ])('in Arabic and Hebrew is read in the order in which it is written: %j', (printed, text) => {
    let place = 0
    const pieces = printed.flatMap((str) => {
      const width = 10 * str.length
      place += width
      const dir = /^[\u0590-\uFEFC]/.test(str) ? 'rtl' : 'ltr'
      return str === '\t'
        ? []
        : { str, dir, width, transform: [10, 0, 0, 5, place - width, 0], hasEOL: false }
    })
    expect(joinLines(pieces, 0)).toBe(text)
    expect(joinLines(pieces.toReversed(), 0)).toBe(text)
  })

  it.each([
    [
      'paragraphs',
      [
        'Read all of this leaflet carefully before you',
        'start to take this new medicine, which is medi-',
        'cine for adults, and keep it.',
        'Ask your doctor.',
      ],
      'Read all of this leaflet carefully before you start to take this new medicine, which is medicine for adults, and keep it.\nAsk your doctor.',
    ],
    [
      'lists',
      [
        '1. One tablet in the morning, and another one',
        '   in the evening',
        '2. No more than 1,200 mg in twenty-four hours',
        '3. Water',
      ],
      '1. One tablet in the morning, and another one in the evening\n2. No more than 1,200 mg in twenty-four hours\n3. Water',
    ],
    [
      'Chinese',
      ['服用本药前请仔细阅读说明书如果您正在服用其他药', '物请告知您的医生'],
      '服用本药前请仔细阅读说明书如果您正在服用其他药物请告知您的医生',
    ],
    ['verses', ['Who rides so late through the night wild?', 'It is the father with his child'], undefined],
  ])('of a page has its lines where they were written: %s', (_, lines, text = lines.join('\n')) => {
    const pieces = lines.map((line, at) => {
      const str = line.trim()
      const letter = /\p{Script=Han}/u.test(str) ? 10 : 5
      const place = [10, 0, 0, 10, 50 + 5 * (line.length - str.length), 700 - 14 * at]
      return { str, dir: 'ltr', width: letter * str.length, transform: place, hasEOL: at < lines.length - 1 }
    })
    expect(unwrap(joinWords(joinLines(pieces, 360)))).toBe(text)
  })

  it('of a table on a page has its cells in their columns', () => {
    const rows = [
      ['Date', 'Paid', 'Received', 'Left'],
      ['5 May', '900', '', '100'],
      ['6 May', '', '2500', '2600'],
      ['7 May', '80', '', '2520'],
    ]
    // The names stand at the left, the figures at the right.
    const pieces = rows.map((row, at) =>
      row.flatMap((str, column) => {
        const width = 5 * str.length
        const left = 100 * column + (at && column ? 60 - width : 0)
        const piece = { dir: 'ltr', transform: [10, 0, 0, 10, left, 700 - 14 * at] }
        const end = { ...piece, str: '', width: 0, hasEOL: true }
        return [...(str ? [{ ...piece, str, width, hasEOL: false }] : []), ...(column === 3 ? [end] : [])]
      }),
    )
    const lines = rows.map((row) => row.join('\t'))
    expect(joinLines(pieces.flat(), 500).trimEnd()).toBe(lines.join('\n'))
    // The next page may go on without the names.
    expect(joinLines(pieces.slice(1).flat(), 500).trimEnd()).toBe(lines.slice(1).join('\n'))
    // In Hebrew it begins at the right.
    const toHebrew = (text: string) => text.replaceAll(/[A-Z][a-z]+/g, 'שלום')
    const mirrored = pieces.flat().map((piece) => {
      const str = toHebrew(piece.str)
      const left = 500 - piece.transform[4]! - piece.width
      const dir = str.includes('ש') ? 'rtl' : 'ltr'
      return { ...piece, str, dir, transform: piece.transform.with(4, left) }
    })
    expect(joinLines(mirrored, 500).trimEnd()).toBe(toHebrew(lines.join('\n')))
  })

  it('of a table keeps a sum whole that is printed in pieces', () => {
    const printed: [str: string, left: number, width: number][][] = [
      [
        ['Tea', 0, 15],
        ['900,00 €', 160, 40],
      ],
      [
        ['Total', 0, 25],
        ['1', 152, 5],
        [' ', 157, 3],
        ['045,45 €', 160, 40],
      ],
    ]
    const pieces = printed.flatMap((line, at) =>
      line.map(([str, left, width], column) => {
        const transform = [10, 0, 0, 10, left, 700 - 14 * at]
        return { str, dir: 'ltr', width, transform, hasEOL: column === line.length - 1 }
      }),
    )
    expect(joinLines(pieces, 500).trimEnd()).toBe('Tea\t900,00 €\nTotal\t1 045,45 €')
  })

  it('of a page in Hebrew has its paragraphs whole, and items of a list apart', () => {
    const line = 'שלום '.repeat(12).trim()
    const pieces = [line, line, 'שלום.', `1. ${line}`, '2. שלום'].map((str, at) => {
      const width = 5 * str.length
      return { str, dir: 'rtl', width, transform: [10, 0, 0, 10, 380 - width, 700 - 14 * at], hasEOL: true }
    })
    const text = joinLines(pieces, 400).trim()
    expect(unwrap(text)).toBe(`${line} ${line} שלום.\n1. ${line}\n2. שלום`)
  })

  it('of a page tells a power of ten from a number', () => {
    const printed: [str: string, size: number, up: number][] = [
      ['Q = 10', 10, 0],
      ['5', 7, 4],
      [', n', 10, 0],
      ['1', 7, -2],
      [' = 2', 10, 0],
    ]
    let end = 0
    const pieces = printed.map(([str, size, up]) => {
      const width = (str.length * size) / 2
      end += width
      return { str, dir: 'ltr', width, transform: [size, 0, 0, size, end - width, up], hasEOL: false }
    })
    expect(joinLines(pieces, 500)).toBe('Q = 10⁵, n₁ = 2')
  })

  it('reads the radicals of a PDF that a browser printed as the letters they stand for', () => {
    expect(toLetters('園\u2ED1、\u2F00\u2F49、住\u2EA0、\u2E97')).toBe('園長、一月、住民、\u2E97')
  })

  it('joins the words of a PDF that its lines break', () => {
    expect(joinWords('la révolu-\ntion, dit Bouvier-\nDumolart\nici')).toBe(
      'la révolution,\ndit Bouvier-Dumolart\nici',
    )
    expect(joinWords('arc-en-ciel, arc-en-\nciel')).toBe('arc-en-ciel, arc-en-ciel\n')
    for (const text of ['Vor-\nund Nachname', 'oui -\nnon', '10-\n12']) expect(joinWords(text)).toBe(text)
  })
})

describe('a document without text', () => {
  const key = `<${'00'.repeat(32)}>`
  const lock = `/ID[<00><00>] /Encrypt<</Filter/Standard /V 1 /R 2 /P -4 /O${key} /U${key}>>`
  const oldFormat = Buffer.from('d0cf11e0a1b11ae1', 'hex')
  const lockedWord = Buffer.concat([oldFormat, Buffer.alloc(600), Buffer.from('EncryptedPackage', 'utf16le')])
  const cut = async () => (await makeWord()).subarray(0, 3000)
  const bomb = (claimed: number) =>
    zip({ 'word/document.xml': Buffer.alloc(1024 * 1024) }, { 'word/document.xml': claimed })

  /** Its end says nothing, but leads to another one with longer numbers. */
  function inLongForm(archive: Buffer): Buffer {
    const end = archive.subarray(-22)
    const [size, from] = [end.readUInt32LE(12), end.readUInt32LE(16)]
    const long = Buffer.alloc(56 + 20)
    long.writeUInt32LE(0x06064b50, 0)
    long.writeUInt32LE(44, 4)
    for (const at of [24, 32]) long.writeUInt32LE(1, at)
    long.writeUInt32LE(size, 40)
    long.writeUInt32LE(from, 48)
    long.writeUInt32LE(0x07064b50, 56)
    long.writeUInt32LE(archive.length - 22, 64)
    long.writeUInt32LE(1, 72)
    return Buffer.concat([archive.subarray(0, -22), long, Buffer.from(end).fill(0xff, 8, 20)])
  }

  it.each<[string, string, () => Buffer | Promise<Buffer>, string]>([
    ['a locked PDF', 'pdf', () => makePdf(['x'], lock), 'locked with a password'],
    ['a locked Word file', 'docx', () => lockedWord, 'locked with a password'],
    ['a Word file cut off', 'docx', cut, 'damaged'],
    ['a PDF cut off', 'pdf', () => makePdf(['x']).subarray(0, 40), 'damaged'],
    ['noise', 'xlsx', () => Buffer.from('nothing like a sheet'), 'damaged'],
    ['an empty file', 'xlsx', () => Buffer.alloc(0), 'No text found'],
    ['scanned pages', 'pdf', () => makePdf(['', '2', '']), 'No text found'],
    ['an archive that unpacks to 2 GB', 'docx', () => bomb(2 ** 31), 'too large'],
    ['one that hides how much it unpacks to', 'docx', () => bomb(1000), 'too large'],
    [
      'the same behind other bytes',
      'docx',
      () => Buffer.concat([Buffer.from('PK'), bomb(1000)]),
      'too large',
    ],
    ['the same in the form of very large archives', 'docx', () => inLongForm(bomb(1000)), 'too large'],
    ['an old presentation', 'ppt', () => oldFormat, 'cannot be read'],
    ['an unknown format', 'exe', () => Buffer.from('MZ'), 'cannot be read'],
  ])('says why: %s', async (_name, ext, make, sentence) => {
    await expect(readDocument(await make(), { ext })).rejects.toThrow(sentence)
  })

  it('ends at once when nobody wants it any more', async () => {
    const reason = new Error('stopped')
    const reading = readDocument(makePdf(['x']), { ext: 'pdf', signal: AbortSignal.abort(reason) })
    await expect(reading).rejects.toBe(reason)
  })
})
