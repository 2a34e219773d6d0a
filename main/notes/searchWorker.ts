import { readFileSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { parentPort } from 'node:worker_threads'

import chardet from 'chardet'

import type { NoteSearchHit, NoteSearchOptions, NotesSearchMatch } from '@shared/ipc/notes'

import { calculateRelevanceScore, findMatches, matchesName, toPattern, countMatches } from './searchRules.ts'

export interface SearchOrder {
  keyword: string
  options: NoteSearchOptions
  /** Every note. */
  notes: string[]
  /** Those that may have the keyword in their text, and how often, if that is known; absent: nobody has looked yet. */
  counts?: [note: string, count?: number][]
}

/** So many notes are answered; nobody reads on. */
const MOST_HITS = 200
const NAME_SCORE = 100

const nameOf = (note: string) => basename(note).replace(/\.md$/i, '')

interface Found {
  count: number
  updatedAt: number
}

/** Reads the note only where nobody has counted yet. */
function count(note: string, pattern: RegExp, options: NoteSearchOptions, known?: number): Found {
  try {
    const { size, mtimeMs: updatedAt } = statSync(note)
    // No text has more letters than bytes.
    if (known !== undefined && size <= options.maxFileSize) {
      return { count: Math.min(known, options.maxMatchesPerFile), updatedAt }
    }
    const text = readNote(note, options.maxFileSize, size)
    return { count: text ? countMatches(text, pattern, options) : 0, updatedAt }
  } catch {
    return { count: 0, updatedAt: 0 } // It may be gone since it was listed.
  }
}

function readNote(note: string, maxFileSize: number, size = statSync(note).size): string | undefined {
  // No letter takes more than three bytes for each of its characters here.
  if (size > maxFileSize * 3) return undefined
  const text = decode(readFileSync(note))
  return text.length > maxFileSize ? undefined : text
}

/** In UTF-8, or in the old encoding that it looks like. */
function decode(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder(chardet.detect(bytes.subarray(0, 64 * 1024)) ?? 'utf-8').decode(bytes)
  }
}

function search({ keyword, options, notes, counts }: SearchOrder): NoteSearchHit[] {
  const pattern = toPattern(keyword, options)
  const named = new Set(notes.filter((note) => matchesName(nameOf(note), keyword, options.caseSensitive)))
  const found: Omit<NoteSearchHit, 'matches'>[] = []
  const candidates: [note: string, count?: number][] = counts ?? notes.map((note) => [note])
  for (const [note, known] of pattern ? candidates : []) {
    const { count: matches, updatedAt } = count(note, pattern!, options, known)
    if (matches === 0) continue
    const score = calculateRelevanceScore({ name: nameOf(note), updatedAt }, keyword, matches)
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
    .map((hit) => ({
      ...hit,
      path: hit.path.replaceAll('\\', '/'),
      matches: hit.matchType === 'filename' ? [] : findMatchesIn(hit.path, pattern!, options),
    }))
}

function findMatchesIn(note: string, pattern: RegExp, options: NoteSearchOptions): NotesSearchMatch[] {
  try {
    return findMatches(readNote(note, options.maxFileSize) ?? '', pattern, options)
  } catch {
    return []
  }
}

parentPort!.on('message', (order: SearchOrder) => parentPort!.postMessage(search(order)))
