/** Where the scan of a text that grows stands. */
export interface ThinkingPreviewState {
  contentLength: number
  /** The end of what was read: it tells whether a longer text goes on from there. */
  continuationMarker: string
  latestCompletedSegment: string
  nextIndex: number
  segmentStart: number
}

const MARKER_LENGTH = 1
const CJK_ENDINGS = '。！？；…'
const ASCII_ENDINGS = '.!?;'

const isIn = (set: string, character: string | undefined) =>
  character !== undefined && set.includes(character)
const isLineEnding = (character: string | undefined) => character === '\n' || character === '\r'

const START: ThinkingPreviewState = {
  contentLength: 0,
  continuationMarker: '',
  latestCompletedSegment: '',
  nextIndex: 0,
  segmentStart: 0,
}

/** The latest sentence that a thinking model has finished. Of a text that has grown only the new end is read. */
export function scanThinkingPreview(
  content: string,
  previous?: ThinkingPreviewState,
): { preview: string; state: ThinkingPreviewState } {
  const from = previous && continues(content, previous) ? previous : START
  let { latestCompletedSegment: latest, nextIndex: index, segmentStart: start } = from
  const complete = (end: number, next: number) => {
    latest = normalize(content.slice(start, end)) || latest
    index = start = next
  }

  // The last character waits for the one after it.
  while (index < content.length - 1) {
    const character = content[index]
    const follower = content[index + 1]!
    if (isLineEnding(character)) complete(index, index + (character === '\r' && follower === '\n' ? 2 : 1))
    else if (endsSentence(character, follower)) complete(index + 1, index + 1)
    else index += 1
  }
  if (isLineEnding(content[index])) complete(index, index + 1)

  // Chinese and Japanese put no space after a sentence, so that its end can be shown at once; it may still go on.
  const preview = (isIn(CJK_ENDINGS, content[index]) && normalize(content.slice(start, index + 1))) || latest
  const state = {
    contentLength: content.length,
    continuationMarker: content.slice(-MARKER_LENGTH),
    latestCompletedSegment: latest,
    nextIndex: index,
    segmentStart: start,
  }
  return { preview, state }
}

const continues = (content: string, { contentLength, continuationMarker }: ThinkingPreviewState): boolean =>
  content.length > contentLength &&
  content.slice(Math.max(0, contentLength - MARKER_LENGTH), contentLength) === continuationMarker

const endsSentence = (character: string | undefined, follower: string): boolean =>
  isIn(CJK_ENDINGS, character)
    ? !isIn(CJK_ENDINGS, follower)
    : isIn(ASCII_ENDINGS, character) && /\s/.test(follower)

/** Plain words: no marks of Markdown, and nothing for a segment such as "1." */
function normalize(segment: string): string {
  const text = segment
    .replace(/^[\s#>*+-]+/, '')
    .replaceAll(/\*\*|__|`/g, '')
    .replaceAll(/\s+/g, ' ')
    .trim()
  return /\p{L}/u.test(text) ? text : ''
}
