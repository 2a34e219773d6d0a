import { readFileSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { parentPort } from 'node:worker_threads'

import type { NoteSearchHit, NoteSearchOptions } from '@shared/ipc/notes'

import { calculateRelevanceScore, findMatches, matchesName, toPattern, countMatches } from './searchRules.ts'

export interface SearchOrder {
  keyword: string
  options: NoteSearchOptions
  /** Every note. */
  notes: string[]
  /** Those that may have the keyword in their text; absent: any. */
  candidates?: string[]
}

/** So many notes are answered; nobody reads on. */
const MOST_HITS = 200
const NAME_SCORE = 100

const nameOf = (note: string) => basename(note).replace(/\.md$/i, '')

/** A note may be gone since it was listed. */
function readNote(note: string, maxFileSize: number): { text: string; updatedAt: number } | undefined {
  try {
    const { size, mtimeMs } = statSync(note)
    // No letter takes more than three bytes for each of its characters here.
    if (size > maxFileSize * 3) return undefined
    const text = readFileSync(note, 'utf8')
    return text.length > maxFileSize ? undefined : { text, updatedAt: mtimeMs }
  } catch {
    return undefined
  }
}

function search({ keyword, options, notes, candidates = notes }: SearchOrder): NoteSearchHit[] {
  const pattern = toPattern(keyword, options)
  const named = new Set(notes.filter((note) => matchesName(nameOf(note), keyword, options.caseSensitive)))
  const found: Omit<NoteSearchHit, 'matches'>[] = []
  for (const note of pattern ? candidates : []) {
    const read = readNote(note, options.maxFileSize)
    const count = read ? countMatches(read.text, pattern!, options) : 0
    if (count === 0) continue
    const score = calculateRelevanceScore({ name: nameOf(note), updatedAt: read!.updatedAt }, keyword, count)
    const hasName = named.delete(note)
    found.push(
      hasName
        ? { path: note, matchType: 'both', score: score + NAME_SCORE }
        : { path: note, matchType: 'content', score },
    )
  }
  for (const note of named) found.push({ path: note, matchType: 'filename', score: NAME_SCORE })
  // What a page shows is made only for those that it gets.
  return found
    .toSorted((a, b) => b.score - a.score)
    .slice(0, MOST_HITS)
    .map((hit) => {
      const text = hit.matchType === 'filename' ? undefined : readNote(hit.path, options.maxFileSize)?.text
      return {
        ...hit,
        path: hit.path.replaceAll('\\', '/'),
        matches: text ? findMatches(text, pattern!, options) : [],
      }
    })
}

parentPort!.on('message', (order: SearchOrder) => parentPort!.postMessage(search(order)))
