import { z } from 'zod'

import { toFileTitle } from '../file/fileName'

/** What is remembered of a note or folder beside its file. */
export interface Note {
  rootPath: string
  path: string
  isStarred: boolean
  isExpanded: boolean
  createdAt: string
  updatedAt: string
}

/** Files whose name begins with a dot are hidden, and a note called ".NET" would be gone. */
export const toNoteName = (title: string): string => toFileTitle(title.replace(/^\s*\.+/, '_'))

const path = z.string().min(1)

/** Paths are absolute, with "/" on every system. */
const NotePlaceSchema = z.strictObject({ rootPath: path, path })

export const UpdateNoteSchema = NotePlaceSchema.extend({
  isStarred: z.boolean().optional(),
  isExpanded: z.boolean().optional(),
})
export type UpdateNote = z.infer<typeof UpdateNoteSchema>

/** With `recursive` all that lies below goes along. */
const recursive = z.boolean().default(false)

export const RemoveNoteSchema = NotePlaceSchema.extend({ recursive })
export type RemoveNote = z.infer<typeof RemoveNoteSchema>

export const MoveNoteSchema = z.strictObject({ rootPath: path, fromPath: path, toPath: path, recursive })
export type MoveNote = z.infer<typeof MoveNoteSchema>
