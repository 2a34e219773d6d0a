import { createMarkdownWriter } from '../../content/writeMarkdown'

/** What models write, in the dialect of Telegram: it refuses a message in which a single sign is left bare. */
export const toMarkdownV2 = createMarkdownWriter({
  escapeText: (text) => text.replace(/[\\_*[\]()~`>#+\-=|{}.!]/g, '\\$&'),
  escapeCode: (text) => text.replace(/[\\`]/g, '\\$&'),
  escapeUrl: (url) => url.replace(/[\\)]/g, '\\$&'),
  link: (text, url) => `[${text}](${url})`,
  quote: '>',
  hasLanguages: true,
})
