import { z } from 'zod'

import { type FileEntry, FileEntrySortKeySchema, type FileEntryStats, FileTypeSchema } from '../file'
import { answer, type ApiTable, type CursorPage } from './define'

/** Files are added, changed and deleted through typed routes, since their bytes change with them. */
export const fileApi = {
  '/files/entries': {
    GET: {
      query: z.object({
        origin: z.enum(['internal', 'external']).optional(),
        /** True: only files in the trash. Otherwise only the others. */
        inTrash: z.boolean().optional(),
        /** File type by extension; see `getFileTypeByExt`. */
        type: FileTypeSchema.optional(),
        sortBy: FileEntrySortKeySchema.optional(),
        sortOrder: z.enum(['asc', 'desc']).optional(),
        limit: z.int().positive().optional(),
        cursor: z.string().optional(),
      }),
      response: answer<CursorPage<FileEntry> & { total: number }>(),
    },
  },
  '/files/entries/stats': { GET: { response: answer<FileEntryStats>() } },
  '/files/entries/:id': { GET: { response: answer<FileEntry>() } },
} satisfies ApiTable
