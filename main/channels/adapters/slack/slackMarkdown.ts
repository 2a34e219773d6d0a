import { createMarkdownWriter } from '../../content/writeMarkdown'

/** Left bare, "<!channel>" would call everybody, and "<T>" would be no text. */
const escapeSigns = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** What models write, in the dialect of Slack. */
export const toSlackMarkdown = createMarkdownWriter({
  escapeText: escapeSigns,
  escapeCode: escapeSigns,
  escapeUrl: escapeSigns,
  link: (text, url) => (text === url ? `<${url}>` : `<${url}|${text}>`),
  quote: '> ',
  hasLanguages: false,
  unseenBlank: '\u200B',
})

/** What people write comes in that dialect, too. Mentions of people are numbers that say nothing to a reader. */
export const fromSlackMarkdown = (text: string): string =>
  text
    .replace(/<@[A-Z0-9]+(?:\|[^>]*)?>/g, '')
    .replace(/<([a-z]+:[^|>]+)(?:\|([^>]*))?>/g, (_, url: string, label = url) =>
      // What was written as an address got one as its label.
      url.endsWith(label) ? label : `[${label}](${url})`,
    )
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&amp;', '&')
    .trim()
