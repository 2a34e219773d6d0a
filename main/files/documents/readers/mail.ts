import { decodeIfPossible } from '../../../../shared/utils/decodeIfPossible.ts'
import { htmlToMarkdown } from '../../../core/htmlToMarkdown.ts'

/** As mail programs save it: who wrote to whom, the words, and the names of what came along. */
export function readMail(bytes: Uint8Array): string {
  const mail = parse(Buffer.from(bytes).toString('latin1').trimStart())
  const { words, files } = readPart(mail)
  const facts = ['Subject', 'From', 'To', 'Cc', 'Date']
    .map((name) => [name, decodeWords(mail.headers.get(name.toLowerCase()) ?? '')])
    .filter(([, value]) => value)
  const added = files.length > 0 ? `Attachments: ${files.join(', ')}` : ''
  return [facts.map((fact) => fact.join(': ')).join('\n'), words, added].filter(Boolean).join('\n\n')
}

/** Bytes as letters, one each. */
interface Part {
  headers: ReadonlyMap<string, string>
  body: string
}

function parse(source: string): Part {
  // A part may have no headers at all.
  const end = /(?:^|\r?\n)\r?\n|$/.exec(source)!
  const lines = source
    .slice(0, end.index)
    .replace(/\r?\n[ \t]+/g, ' ')
    .split(/\r?\n/)
  const headers = lines.map((line) => {
    const [, name = '', value = ''] = /^([^:]*):\s*(.*)$/.exec(line) ?? []
    return [name.toLowerCase(), value] as const
  })
  return { headers: new Map(headers), body: source.slice(end.index + end[0].length) }
}

/** Programs write the same words twice, for others without formats. */
function readPart({ headers, body }: Part): { words: string; files: string[] } {
  const type = headers.get('content-type') ?? ''
  const placement = headers.get('content-disposition') ?? ''
  const name = parameter(placement, 'filename') ?? parameter(type, 'name')
  const boundary = parameter(type, 'boundary')
  if (boundary && /^multipart\//i.test(type)) {
    const [, ...pieces] = `\n${body}`.split(`\n--${boundary}`)
    const parts = pieces
      .filter((piece) => !piece.startsWith('--'))
      .map((piece) => readPart(parse(piece.replace(/^[ \t]*\r?\n/, ''))))
    const texts = parts.map(({ words }) => words).filter(Boolean)
    const isOneText = /^multipart\/alternative/i.test(type)
    return {
      words: (isOneText ? texts.slice(-1) : texts).join('\n\n'),
      files: parts.flatMap(({ files }) => files),
    }
  }
  // Another mail that is passed on.
  if (/^message\/rfc822/i.test(type))
    return {
      words: readMail(decodeTransfer(body, headers.get('content-transfer-encoding') ?? '')),
      files: [],
    }
  if (name || /^attachment/i.test(placement)) return { words: '', files: name ? [decodeName(name)] : [] }
  // Invitations come a third time, for calendars.
  if (type && !/^text\/(?:plain|html)/i.test(type)) return { words: '', files: [] }
  const bytes = decodeTransfer(body, headers.get('content-transfer-encoding') ?? '')
  const text = decode(bytes, parameter(type, 'charset'))
  return { words: (/^text\/html/i.test(type) ? htmlToMarkdown(text) : text).trim(), files: [] }
}

/** Newer programs write "UTF-8''M%C3%A4rz.pdf". */
const decodeName = (name: string) => {
  const [, own] = /^[\w-]+'[^']*'(.*)$/.exec(name) ?? []
  return own === undefined ? decodeWords(name) : decodeIfPossible(own)
}

const parameter = (value: string, name: string): string | undefined =>
  new RegExp(String.raw`\b${name}(?:\*0?\*?)?\s*=\s*(?:"([^"]*)"|([^\s;]+))`, 'i')
    .exec(value)
    ?.slice(1)
    .find(Boolean)

function decodeTransfer(text: string, encoding: string): Buffer {
  if (/base64/i.test(encoding)) return Buffer.from(text, 'base64')
  return Buffer.from(
    /quoted/i.test(encoding) ? decodeQuoted(text.replace(/=[ \t]*\r?\n/g, '')) : text,
    'latin1',
  )
}

const decodeQuoted = (text: string) =>
  text.replace(/=([\dA-F]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

/** Old mails name no encoding, and some name one that nobody knows. */
function decode(bytes: Uint8Array, charset?: string): string {
  try {
    return new TextDecoder(charset, { fatal: !charset }).decode(bytes)
  } catch {
    return charset ? decode(bytes) : new TextDecoder('windows-1252').decode(bytes)
  }
}

/** "=?UTF-8?Q?J=C3=B6rg?=" is Jörg. */
const decodeWords = (text: string): string =>
  decode(Buffer.from(text, 'latin1'))
    .replace(/(\?=)\s+(?==\?)/g, '$1')
    .replace(/=\?([^?]+)\?([BQ])\?([^?]*)\?=/gi, (_, charset: string, kind: string, word: string) => {
      const isBase64 = kind.toUpperCase() === 'B'
      const bytes = isBase64
        ? Buffer.from(word, 'base64')
        : Buffer.from(decodeQuoted(word.replaceAll('_', ' ')), 'latin1')
      return decode(bytes, charset)
    })
