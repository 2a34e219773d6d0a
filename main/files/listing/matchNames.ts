const SCORE_SEGMENT_MATCH = 60
const SCORE_FILENAME_STARTS = 100
const SCORE_FILENAME_CONTAINS = 80
const SCORE_CONSECUTIVE_CHAR = 15
const SCORE_WORD_BOUNDARY = 20
const PATH_LENGTH_PENALTY_FACTOR = 4

/** All texts here are in lower case. "fmgr" finds "filemanager". */
export function isFuzzyMatch(text: string, query: string): boolean {
  let found = 0
  for (let i = 0; i < text.length && found < query.length; i += 1) if (text[i] === query[found]) found += 1
  return found === query.length
}

export function getFuzzyMatchScore(file: string, query: string): number {
  const segments = file.split(/[/\\]/)
  const fileName = segments.at(-1)!
  let score = -lengthPenalty(file)
  for (const segment of segments) if (isFuzzyMatch(segment, query)) score += SCORE_SEGMENT_MATCH
  if (fileName.startsWith(query)) score += SCORE_FILENAME_STARTS
  else if (fileName.includes(query)) score += SCORE_FILENAME_CONTAINS
  score += longestRun(file, query) * SCORE_CONSECUTIVE_CHAR
  const beginning = query.slice(0, 3)
  if (file.split(/[/\\._-]/).some((word) => word.startsWith(beginning))) score += SCORE_WORD_BOUNDARY
  return score
}

function longestRun(text: string, query: string): number {
  let longest = 0
  let run = 0
  for (let i = 0, found = 0; i < text.length && found < query.length; i += 1) {
    if (text[i] === query[found]) {
      found += 1
      run += 1
      longest = Math.max(longest, run)
    } else run = 0
  }
  return longest
}

const lengthPenalty = (file: string) => Math.log(file.length + 1) * PATH_LENGTH_PENALTY_FACTOR

/** Parts the query into the fewest pieces that stand in the text one after another. */
function findPieces(text: string, query: string): { count: number; start: number; end: number } | undefined {
  let count = 0
  let start = -1
  let end = 0
  for (let done = 0; done < query.length;) {
    let length = query.length - done
    let at = -1
    for (; length > 0; length -= 1) {
      at = text.indexOf(query.slice(done, done + length), end)
      if (at >= 0) break
    }
    if (at < 0) return undefined
    if (start < 0) start = at
    end = at + length
    done += length
    count += 1
  }
  return { count, start, end }
}

export const isGreedySubstringMatch = (text: string, query: string): boolean =>
  findPieces(text, query) !== undefined

export function getGreedyMatchScore(file: string, query: string): number {
  const pieces = findPieces(file, query)
  if (!pieces) return -Infinity
  const closeness = (query.length / (pieces.end - pieces.start)) * 50
  const fileName = file.slice(file.lastIndexOf('/') + 1)
  const nameBonus = isGreedySubstringMatch(fileName, query) ? 80 : 0
  return Math.max(0, 100 - (pieces.count - 1) * 30) + closeness + nameBonus - lengthPenalty(file)
}
