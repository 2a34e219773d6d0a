// Each looks at the first "](" only: to try the later ones too takes minutes where many brackets stay open.
const PICTURE = /!\[(?:(?!\]\().)*\]\(.*?\)/g
const LINK = /\[((?:(?!\]\().)*)\]\(.*?\)/g

/** The words of a Markdown text: no marks, no addresses, no pictures, one blank between words. */
export const cleanMarkdownContent = (text: string): string =>
  text
    .replace(PICTURE, '')
    .replace(LINK, '$1')
    .replace(/https?:\/\/\S+/g, '')
    .replace(/[-—–_=+]{3,}/g, ' ')
    .replace(/[￥$€£¥%@#&*^()[\]{}<>~`'"\\|/_.]+/g, '')
    .replace(/\s+/g, ' ')
    .trim()

/** The title that an HTML document gives itself; also while its title is still being written. */
export const extractHtmlTitle = (html: string): string =>
  (/<title>(.*?)<\/title>/i.exec(html) ?? /<title>((?:[^<\n]|<(?!\/title))*)/i.exec(html))?.[1]?.trim() ?? ''

/** A file's name without its ending. */
export const getFileNameFromHtmlTitle = (title: string): string =>
  title.replace(/[^\p{L}\p{N}\s]/gu, '').replace(/\s+/g, '-')
