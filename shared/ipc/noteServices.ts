import { z } from 'zod'

import { defineRoute } from './define'

export const NOTE_SERVICES = ['notion', 'yuque', 'joplin', 'siyuan'] as const
export type NoteServiceId = (typeof NOTE_SERVICES)[number]

const documentSchema = z.strictObject({
  title: z.string(),
  sections: z.array(
    z.strictObject({
      markdown: z.string(),
      /** Shown collapsed after the first block, where the service supports that. */
      reasoning: z.string().optional(),
    }),
  ),
  reasoningTitle: z.string().optional(),
})
export type NoteServiceDocument = z.infer<typeof documentSchema>

export const noteServiceRoutes = {
  /** Sends a text to a note service, using the settings for it. */
  'export.to_note_service': defineRoute({
    input: z.strictObject({ service: z.enum(NOTE_SERVICES), document: documentSchema }),
    output: z.discriminatedUnion('outcome', [
      z.object({ outcome: z.literal('done') }),
      /** The settings lack an address, a key or a destination. */
      z.object({ outcome: z.literal('unconfigured') }),
      z.object({ outcome: z.literal('refused'), reason: z.string() }),
    ]),
  }),
}
