import { z } from 'zod'

import { toFileTitle } from '../file/fileName'

/** State of a note or folder that its file can't hold. */
export interface Note {
  rootPath: string
  path: string
  isStarred: boolean
  isExpanded: boolean
  createdAt: string
  updatedAt: string
}

/** File name for a note's title. A leading dot, as in ".NET", is replaced, because it would hide the file. */
export const toNoteName = (title: string): string => toFileTitle(title.replace(/^\s*\.+/, '_'))

const path = z.string().min(1)

/** Paths are absolute and use "/" on every system. */
const NotePlaceSchema = z.strictObject({ rootPath: path, path })

export const UpdateNoteSchema = NotePlaceSchema.extend({
  isStarred: z.boolean().optional(),
  isExpanded: z.boolean().optional(),
})
export type UpdateNote = z.infer<typeof UpdateNoteSchema>

/** Whether everything below the path is included. */
const recursive = z.boolean().default(false)

export const RemoveNoteSchema = NotePlaceSchema.extend({ recursive })
export type RemoveNote = z.infer<typeof RemoveNoteSchema>

export const MoveNoteSchema = z.strictObject({ rootPath: path, fromPath: path, toPath: path, recursive })
export type MoveNote = z.infer<typeof MoveNoteSchema>
