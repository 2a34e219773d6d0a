import { markdownToPlainDocument } from './markdownToPlainText'

/** What a source says, without the marks of Markdown. Every sign stays: people check here whether an answer is true. */
export const cleanMarkdownContent = (text: string): string => markdownToPlainDocument(text) || text.trim()

/** The title that an HTML document gives itself; also while its title is still being written. */
export const extractHtmlTitle = (html: string): string =>
  (/<title>(.*?)<\/title>/i.exec(html) ?? /<title>((?:[^<\n]|<(?!\/title))*)/i.exec(html))?.[1]?.trim() ?? ''

/** A file's name without its ending. */
export const getFileNameFromHtmlTitle = (title: string): string =>
  title.replace(/[^\p{L}\p{N}\s]/gu, '').replace(/\s+/g, '-')
