import { z } from 'zod'

import { defineRoute, nothing } from './define'

const drawingSchema = z.object({
  /** Of the code block that describes it. */
  language: z.string(),
  code: z.string(),
  /** It holds the whole picture. */
  address: z.string().startsWith('data:image/'),
  /** In pixels of the screen; a sharp picture has more of its own. */
  width: z.number(),
})
export type Drawing = z.infer<typeof drawingSchema>

const printableSchema = z.object({
  title: z.string(),
  markdown: z.string(),
  /** The file that the text comes from; addresses of pictures may be relative to it. */
  sourcePath: z.string().optional(),
  /** What stands in the place of code. */
  drawings: z.array(drawingSchema).optional(),
})

const obsidianEntrySchema = z.object({
  /** Below the vault, with "/" between the names. */
  path: z.string(),
  name: z.string(),
  type: z.enum(['folder', 'markdown']),
})
export type ObsidianEntry = z.infer<typeof obsidianEntrySchema>

export const exportRoutes = {
  /** Asks for a place first; false when the user has chosen none. */
  'export.word.from_markdown': defineRoute({
    input: printableSchema.omit({ title: true }).extend({ fileName: z.string() }),
    output: z.boolean(),
  }),
  /** The same. */
  'export.pdf.from_markdown': defineRoute({ input: printableSchema, output: z.boolean() }),
  /** The same; the first row is the head of the table. */
  'export.excel.from_table': defineRoute({
    input: z.object({ rows: z.array(z.array(z.string())), fileName: z.string() }),
    output: z.boolean(),
  }),
  'export.print.markdown': defineRoute({ input: printableSchema, output: nothing }),
  'export.obsidian.get_vaults': defineRoute({
    input: nothing,
    output: z.array(z.object({ name: z.string() })),
  }),
  'export.obsidian.get_files': defineRoute({
    input: z.object({ vaultName: z.string() }),
    output: z.array(obsidianEntrySchema),
  }),
}
