import { z } from 'zod'

import { CleanupPolicySchema, type FileEntry } from '../data/file'
import { UniqueModelIdSchema } from '../data/model/uniqueModelId'
import { defineRoute, nothing } from './define'

const dataUrl = z.string().startsWith('data:image/')

export const aiImageRoutes = {
  /** Generates images. They are saved to the file store, even if the window has closed meanwhile. */
  'ai.image.generate': defineRoute({
    input: z.object({
      requestId: z.string().min(1),
      payload: z.object({
        uniqueModelId: UniqueModelIdSchema,
        assistantId: z.string().optional(),
        prompt: z.string(),
        mode: z.string().min(1).optional(),
        paramValues: z.record(z.string(), z.unknown()),
        inputImages: z.array(dataUrl).optional(),
        mask: dataUrl.optional(),
        cleanupPolicy: CleanupPolicySchema,
      }),
    }),
    output: z.object({ files: z.custom<FileEntry[]>() }),
  }),
  'ai.image.abort': defineRoute({ input: z.object({ requestId: z.string().min(1) }), output: nothing }),
}
