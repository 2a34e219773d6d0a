/** Leaves the words of links and nothing of pictures. What isn't a complete link ends the search. */
export function stripMarkdownImagesAndLinks(markdown: string): string {
  let text = ''
  let cursor = 0
  for (;;) {
    const open = markdown.indexOf('[', cursor)
    if (open < 0) return text + markdown.slice(cursor)
    const isImage = open > cursor && markdown[open - 1] === '!'
    const start = isImage ? open - 1 : open
    text += markdown.slice(cursor, start)
    const labelEnd = markdown.indexOf(']', open)
    const end = labelEnd > 0 && markdown[labelEnd + 1] === '(' ? markdown.indexOf(')', labelEnd) : -1
    if (end < 0) return text + markdown.slice(start)
    if (!isImage) text += markdown.slice(open + 1, labelEnd)
    cursor = end + 1
  }
}
