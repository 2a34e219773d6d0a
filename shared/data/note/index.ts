import { z } from 'zod'

/** What is remembered of a note or folder beside its file. */
export interface Note {
  rootPath: string
  path: string
  isStarred: boolean
  isExpanded: boolean
  createdAt: string
  updatedAt: string
}

/**
 * What people call a note, without the signs that no file may have: "Trip: 9:30 / who?" is "Trip – 9.30 - who". Files
 * whose name begins with a dot are hidden, and a note called ".NET" would be gone.
 */
export function toNoteName(title: string): string {
  const name = title
    .replace(/^\s*\.+/, '_')
    .replaceAll(/[¿?*"<>]/g, '')
    .replace(/[\s:]+$/, '')
    .replaceAll(/\s*:\s+/g, ' – ')
    .replaceAll(/(?<=\d):(?=\d)/g, '.')
    .replaceAll(/[:/\\|]/g, '-')
  return name.trim() ? name : title
}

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
