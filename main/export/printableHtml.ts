import path from 'node:path'
import { pathToFileURL } from 'node:url'

import type { Drawing } from '../../shared/ipc/export.ts'
import { beginsWithTitle } from '../../shared/markdown/beginsWithTitle.ts'
import { escapeMarkup } from '../../shared/utils/escapeMarkup.ts'
import { describeEmojiFonts, withEmojis } from './emojiFont.ts'
import { readFormulaStyles } from './formulaStyles.ts'
import { renderMarkdown } from './markdown.ts'

export interface PrintablePayload {
  title: string
  markdown: string
  /** The file that the text comes from; addresses of pictures may be relative to it. */
  sourcePath?: string
  /** What stands in the place of code. */
  drawings?: readonly Drawing[]
}

export interface PrintableDocument extends PrintablePayload {
  /** Of the program: it tells how signs look that Chinese and Japanese share. */
  language: string
}

const PRINT_CJK_FONT_FACE = 'Printed CJK'
const CHINESE_FONTS = [
  'PingFang SC',
  'Hiragino Sans GB',
  'Microsoft YaHei',
  'Noto Sans CJK SC',
  'Noto Sans SC',
  'Source Han Sans SC',
  'WenQuanYi Micro Hei',
  'SimSun',
]
const OTHER_FONTS: Record<string, string[]> = {
  'ja-JP': ['Hiragino Sans', 'Yu Gothic', 'Meiryo', 'Noto Sans CJK JP', 'Noto Sans JP', 'IPAGothic'],
  'zh-TW': ['PingFang TC', 'Microsoft JhengHei', 'Noto Sans CJK TC', 'Noto Sans TC'],
}
const PRINT_TEXT_FONT_FAMILY = withEmojis(
  `"Helvetica Neue", Arial, "Liberation Sans", "${PRINT_CJK_FONT_FACE}", sans-serif`,
)
const PRINT_CODE_FONT_FAMILY = withEmojis(
  `Menlo, Consolas, "DejaVu Sans Mono", "${PRINT_CJK_FONT_FACE}", monospace`,
)

const CJK_RANGES =
  'U+2E80-2EFF, U+2F00-2FDF, U+3000-30FF, U+31C0-31EF, U+3400-4DBF, U+4E00-9FFF, U+F900-FAFF, U+FF00-FFEF, ' +
  'U+20000-2A6DF, U+2A700-2B73F, U+2B740-2B81F, U+2B820-2CEAF, U+2CEB0-2EBEF'

const POLICY =
  "default-src 'none'; img-src data: file: http: https:; style-src 'unsafe-inline'; font-src data: file:;"

function describeFont(language: string): string {
  const fonts = [...(OTHER_FONTS[language] ?? []), ...CHINESE_FONTS]
  const sources = fonts.map((name) => `local("${name}")`).join(', ')
  return `@font-face { font-family: "${PRINT_CJK_FONT_FACE}"; src: ${sources}; unicode-range: ${CJK_RANGES}; }`
}

const STYLE = `
@page { size: A4; margin: 18mm; }
* { box-sizing: border-box; }
body { margin: 0; background: #fff; color: #1f2328; font: 12pt/1.55 ${PRINT_TEXT_FONT_FAMILY}; }
main { max-width: 176mm; margin: 0 auto; }
h1, h2, h3, h4, h5, h6 { break-after: avoid; margin: 1.35em 0 0.55em; color: #111827; line-height: 1.25; }
.printable-title {
  margin: 0 0 18pt; padding-bottom: 10pt; border-bottom: 1px solid #d8dee4;
  color: #111827; font-size: 24pt; font-weight: 700; line-height: 1.2;
}
p, ul, ol, blockquote, pre, table, math[display='block'] { margin: 0 0 0.9em; }
li > ul, li > ol { margin: 0; }
.task-list-item { list-style: none; }
.task-list-item > input, .task-list-item > p > input { width: 1em; margin-inline: -1.4em 0.4em; }
a { color: #0969da; text-decoration: underline; }
blockquote { padding-inline-start: 12pt; border-inline-start: 3px solid #d8dee4; color: #57606a; }
code {
  padding: 0.1em 0.25em; border-radius: 3px; background: #f6f8fa;
  font-family: ${PRINT_CODE_FONT_FAMILY}; font-size: 0.9em;
}
pre {
  break-inside: avoid; padding: 10pt; border: 1px solid #d8dee4; border-radius: 6px; background: #f6f8fa;
  overflow-wrap: anywhere; white-space: pre-wrap;
}
pre code { padding: 0; background: none; }
/* A page cuts off what its outer lines need beyond it. */
table { width: calc(100% - 1px); margin-bottom: 11pt; border-collapse: collapse; break-inside: avoid; }
th, td { padding: 0.5em 0.67em; border: 1px solid #d8dee4; vertical-align: top; overflow-wrap: anywhere; min-width: 3em; height: calc(1lh + 1em); }
/* Whose longest words fit beside each other; see rendererReady.ts. */
table[data-words='whole'] :is(th, td) { overflow-wrap: normal; }
/* Each goes the way of its own letters: Arabic from the right. */
p, li, h1, h2, h3, h4, h5, h6, th, td { unicode-bidi: plaintext; }
th:not([align]) { text-align: start; }
th { background: #f6f8fa; font-weight: 600; }
thead:not(:has(th:not(:empty))) { display: none; }
/* Whole on one page. */
img { max-width: 100%; max-height: 250mm; object-fit: contain; }
/* Its gap would make an empty page where the text ends with one. */
article > h1:first-child { margin-top: 0; }
article > :last-child { margin-bottom: 0; }
.footnotes { font-size: 0.9em; }
[data-footnote-ref] { margin-inline-start: 0.2em; }
[data-footnote-ref]::before { content: '\\2060['; }
[data-footnote-ref]::after { content: ']'; }
/* Nobody scrolls on paper. */
.katex-display > .katex { white-space: normal; }
.katex-display :is(.katex-base, .katex-tag) { margin-block: 0.25em; }
hr { margin: 1.8em 0 0.9em; border: 0; border-top: 1px solid #d8dee4; }
`

export function buildPrintableHtml({
  title,
  markdown,
  sourcePath,
  drawings,
  language,
}: PrintableDocument): string {
  const name = escapeMarkup(title.trim() || 'Untitled')
  const formulas = readFormulaStyles()
  const text = renderMarkdown(markdown, formulas ? 'html' : 'mathml', drawings)
  return `<!DOCTYPE html>
<html lang="${language}">
<head>
<meta charset="UTF-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
${getBaseTag(sourcePath)}
<title>${name}</title>
<style>${describeFont(language)}${describeEmojiFonts()}${formulas ?? ''}${STYLE}</style>
</head>
<body>
<main>
${beginsWithTitle(markdown, title) ? '' : `<h1 class="printable-title">${name}</h1>`}
<article class="printable-document">
${text}
</article>
</main>
</body>
</html>
`
}

function getBaseTag(sourcePath?: string): string {
  if (!sourcePath) return ''
  return `<base href="${escapeMarkup(pathToFileURL(path.dirname(sourcePath)).href)}/">`
}
