interface Segment {
  type: 'text' | 'code'
  text: string
}

/** What models write, in the dialect of Slack. Code stays as it is. */
export const toSlackMarkdown = (markdown: string): string =>
  splitCodeSegments(escapeSigns(markdown))
    .map(({ type, text }) => (type === 'code' ? text : convertTextSegment(text)))
    .join('')

/** Left bare, "<!channel>" would call everybody, and "<T>" would be no text. At the beginning of a line ">" is a quote. */
const escapeSigns = (text: string): string =>
  text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replace(/(?<!^)>/gm, '&gt;')

export function splitCodeSegments(text: string): Segment[] {
  // Every other piece is what the pattern has found.
  return text
    .split(/(```[^]*?```|`[^`\n]+`)/)
    .map((piece, index): Segment => ({ type: index % 2 === 1 ? 'code' : 'text', text: piece }))
    .filter((segment) => segment.text)
}

export function convertTextSegment(text: string): string {
  // Set aside while the single asterisks are read.
  const bold: string[] = []
  return text
    .replace(/\[([^\]]+)\]\(([^)]+)\)/g, '<$2|$1>')
    .replace(/\*\*(.+?)\*\*/g, (_, inner: string) => `%%BOLD_${bold.push(inner) - 1}%%`)
    .replace(/\*(.+?)\*/g, '_$1_')
    .replace(/%%BOLD_(\d+)%%/g, (marker, index: string) =>
      index in bold ? `*${bold[Number(index)]}*` : marker,
    )
    .replace(/~~(.+?)~~/g, '~$1~')
    .replace(/^#{1,6}\s+(.+)$/gm, '*$1*')
}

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
