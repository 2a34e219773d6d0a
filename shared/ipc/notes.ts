import { z } from 'zod'

import { AbsoluteFilePathSchema, FileVersionSchema } from '../data/file'
import { defineRoute } from './define'

export const noteSearchOptionsSchema = z.strictObject({
  caseSensitive: z.boolean().default(false),
  /** Whether the keyword is a regular expression. */
  useRegex: z.boolean().default(false),
  /** Longer notes are left out; in characters. */
  maxFileSize: z
    .int()
    .positive()
    .default(10 * 1024 * 1024),
  maxMatchesPerFile: z.int().positive().default(50),
  /** Number of characters shown after a match. */
  contextLength: z.int().nonnegative().default(50),
})
export type NoteSearchOptions = z.infer<typeof noteSearchOptionsSchema>

export interface NotesSearchMatch {
  /** Counted from 1. */
  lineNumber: number
  lineContent: string
  /** Part of the line around the match, short enough to show. */
  context: string
  /** Start of the match in `context`. */
  matchStart: number
  matchEnd: number
}

export interface NoteSearchHit {
  /** Uses "/" between the names on every system. */
  path: string
  matchType: 'filename' | 'content' | 'both'
  matches: NotesSearchMatch[]
  score: number
}

const path = AbsoluteFilePathSchema

/** A text that is not saved to its file yet. */
export const unsavedTextSchema = z.strictObject({
  path,
  data: z.instanceof(Uint8Array),
  /** State of the file on which the text is based. Absent: the text must never be written to the file. */
  expectedVersion: FileVersionSchema.optional(),
})
export type UnsavedText = z.infer<typeof unsavedTextSchema>

export const notesRoutes = {
  /**
   * Searches the names and texts of the notes in a folder, best results first. A new search of a window cancels its
   * previous one, which then returns an empty list.
   */
  'notes.search': defineRoute({
    input: z.strictObject({
      folder: path,
      keyword: z.string(),
      options: noteSearchOptionsSchema.partial().optional(),
    }),
    output: z.object({ hits: z.array(z.custom<NoteSearchHit>()), isTooSlow: z.boolean() }),
  }),
  /** Creates a note, and the folder if it is missing. Returns the note's path, with the first unused name. */
  'notes.create': defineRoute({
    input: z.strictObject({ folder: path, name: z.string(), text: z.string() }),
    output: path,
  }),
  /**
   * Copies text files into a folder, each into the subfolder that its `place` names. Returns the number of failures.
   */
  'notes.import': defineRoute({
    input: z.strictObject({ folder: path, files: z.array(z.strictObject({ path, place: z.string() })) }),
    output: z.int(),
  }),
  /**
   * Saves the last changes to a text file, which works even while the window closes. If the file can't be written, the
   * text becomes a new note, next to the file if that is a note itself. Returns the path of the text.
   */
  'notes.store_last': defineRoute({
    input: unsavedTextSchema.extend({
      /** Content that the window was already writing. */
      underway: z.instanceof(Uint8Array).optional(),
      /** Id of the copy in "notes.keep_unsaved", which is deleted then. */
      keptAs: z.uuid().optional(),
    }),
    output: path,
  }),
  /** Keeps a copy of a text that can't be saved now, in place of the previous one; without a text, deletes the copy. */
  'notes.keep_unsaved': defineRoute({
    input: z.strictObject({ id: z.uuid(), text: unsavedTextSchema.optional() }),
    output: z.void(),
  }),
  /**
   * Called when a page starts: saves the texts of windows that hung or ended with the program. Returns the new notes.
   */
  'notes.recover_unsaved': defineRoute({ input: z.void(), output: z.array(z.string()) }),
}
