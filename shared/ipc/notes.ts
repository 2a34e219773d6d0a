import { z } from 'zod'

import { AbsoluteFilePathSchema, FileVersionSchema } from '../data/file'
import { defineRoute } from './define'

export const noteSearchOptionsSchema = z.strictObject({
  caseSensitive: z.boolean().default(false),
  /** The keyword is a pattern. */
  useRegex: z.boolean().default(false),
  /** Longer notes are left out; in characters. */
  maxFileSize: z
    .int()
    .positive()
    .default(10 * 1024 * 1024),
  maxMatchesPerFile: z.int().positive().default(50),
  /** So many characters are shown after a match. */
  contextLength: z.int().nonnegative().default(50),
})
export type NoteSearchOptions = z.infer<typeof noteSearchOptionsSchema>

export interface NotesSearchMatch {
  /** From 1 on. */
  lineNumber: number
  lineContent: string
  /** The place of the match within its line, cut to what can be shown. */
  context: string
  /** Where the match stands in `context`. */
  matchStart: number
  matchEnd: number
}

export interface NoteSearchHit {
  /** With "/" between the names, on every system. */
  path: string
  matchType: 'filename' | 'content' | 'both'
  matches: NotesSearchMatch[]
  score: number
}

const path = AbsoluteFilePathSchema

/** A text that is not in its file yet. */
export const unsavedTextSchema = z.strictObject({
  path,
  data: z.instanceof(Uint8Array),
  /** Absent: the text must not go into the file in any case. */
  expectedVersion: FileVersionSchema.optional(),
})
export type UnsavedText = z.infer<typeof unsavedTextSchema>

export const notesRoutes = {
  /**
   * The notes below a folder that have the keyword in their name or text, best first. A new search of a window ends
   * the one before it, which then answers what nobody needs: an empty list.
   */
  'notes.search': defineRoute({
    input: z.strictObject({
      folder: path,
      keyword: z.string(),
      options: noteSearchOptionsSchema.partial().optional(),
    }),
    output: z.object({ hits: z.array(z.custom<NoteSearchHit>()), isTooSlow: z.boolean() }),
  }),
  /** A new note in the folder, which is made where it is missing. Answers its path: under the first free name. */
  'notes.create': defineRoute({
    input: z.strictObject({ folder: path, name: z.string(), text: z.string() }),
    output: path,
  }),
  /** Copies texts into the folder, each below the folders that its `place` names. Answers how many failed. */
  'notes.import': defineRoute({
    input: z.strictObject({ folder: path, files: z.array(z.strictObject({ path, place: z.string() })) }),
    output: z.int(),
  }),
  /**
   * The last that a window has to say about a text file: what can't be stored there becomes a new note, beside it where
   * it is a note itself. Answers where the text is.
   */
  'notes.store_last': defineRoute({
    input: unsavedTextSchema.extend({
      /** What the window was just storing. */
      underway: z.instanceof(Uint8Array).optional(),
      /** What "notes.keep_unsaved" keeps of it is no longer needed then. */
      keptAs: z.uuid().optional(),
    }),
    output: path,
  }),
  /** Keeps a text that can't be stored now, in place of the one before; without a text, lets it go. */
  'notes.keep_unsaved': defineRoute({
    input: z.strictObject({ id: z.uuid(), text: unsavedTextSchema.optional() }),
    output: z.void(),
  }),
  /** For a page that begins: stores what windows have left that hung, or ended with the program. Answers the new notes. */
  'notes.recover_unsaved': defineRoute({ input: z.void(), output: z.array(z.string()) }),
}
