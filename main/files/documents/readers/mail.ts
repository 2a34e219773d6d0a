import PostalMime, { decodeWords } from 'postal-mime'

import { htmlToMarkdown } from '../../../core/htmlToMarkdown.ts'

/** As mail programs save it: who wrote to whom, the words, mails that were passed on, and the names of what came along. */
export async function readMail(bytes: Uint8Array): Promise<string> {
  const { headers, html, text = '', attachments } = await PostalMime.parse(bytes, FORWARDED_APART)
  const facts = ['Subject', 'From', 'To', 'Cc', 'Date'].flatMap((name) => {
    const value = headers.find(({ key }) => key === name.toLowerCase())?.value
    return value ? `${name}: ${decodeWords(value)}` : []
  })
  const forwarded = attachments.filter(({ mimeType }) => mimeType === 'message/rfc822')
  const files = attachments.flatMap((file) =>
    file.filename && !forwarded.includes(file) ? file.filename : [],
  )
  return [
    facts.join('\n'),
    (html ? htmlToMarkdown(html) : text).trim(),
    ...(await Promise.all(forwarded.map(({ content }) => readMail(content as Uint8Array)))),
    files.length > 0 && `Attachments: ${files.join(', ')}`,
  ]
    .filter(Boolean)
    .join('\n\n')
}

const FORWARDED_APART = { forceRfc822Attachments: true }
