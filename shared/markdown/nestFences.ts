const FENCE = /^([ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*)(`{3,}|~{3,})[ \t]*([^`\n]*?)[ \t\r]*$/
const HAS_MARKDOWN_BLOCK = /^[ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*(?:`{3,}|~{3,})[ \t]*(?:markdown|md)\b/im

/**
 * Lengthens the fences of a Markdown code block that contains code blocks, such as a README in an answer: otherwise the
 * first inner fence would close it. Nothing changes where no fence is left to close it.
 */
export function nestFences(text: string, isGrowing = false): string {
  if (!HAS_MARKDOWN_BLOCK.test(text)) return text
  const lines = text.split('\n')
  for (let at = 0; at < lines.length; at += 1) {
    const [, , fence, info = ''] = FENCE.exec(lines[at]!) ?? []
    if (!fence) continue
    const isMarkdown = /^(?:markdown|md)\b/i.test(info)
    const { end, longest } = findEnd(lines, at, fence, isMarkdown)
    if (isMarkdown && longest > 0 && (end < lines.length || isGrowing)) {
      const mark = fence[0]!.repeat(longest + 1)
      lines[at] = lines[at]!.replace(fence, mark)
      if (end < lines.length) lines[end] = lines[end]!.replace(/`{3,}|~{3,}/, mark)
      at = end
    } else at = longest > 0 ? findEnd(lines, at, fence, false).end : end
  }
  return lines.join('\n')
}

/** Finds the line that closes a fence, and the length of the longest fence in between. */
function findEnd(lines: readonly string[], start: number, fence: string, mayHoldOthers: boolean) {
  let inner = ''
  let longest = 0
  let end = start + 1
  for (; end < lines.length; end += 1) {
    const [, , mark, info] = FENCE.exec(lines[end]!) ?? []
    if (!mark?.startsWith(inner || fence)) continue
    if (inner) {
      if (!info) inner = ''
    } else if (!info) break
    else if (mayHoldOthers) inner = mark
    if (mayHoldOthers) longest = Math.max(longest, mark.length)
  }
  return { end, longest }
}
