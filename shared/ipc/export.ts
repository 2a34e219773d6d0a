import { z } from 'zod'

import { defineRoute, nothing } from './define'

const drawingSchema = z.object({
  /** Language of the code block that describes the drawing. */
  language: z.string(),
  code: z.string(),
  /** Data URL that contains the whole image. */
  address: z.string().startsWith('data:image/'),
  /** Display width in CSS pixels; a sharp image has more of its own. */
  width: z.number(),
})
export type Drawing = z.infer<typeof drawingSchema>

const printableSchema = z.object({
  title: z.string(),
  markdown: z.string(),
  /** File that the text comes from; addresses of images may be relative to it. */
  sourcePath: z.string().optional(),
  /** Drawings that replace code blocks. */
  drawings: z.array(drawingSchema).optional(),
})

const obsidianEntrySchema = z.object({
  /** Path within the vault, with "/" between the names. */
  path: z.string(),
  name: z.string(),
  type: z.enum(['folder', 'markdown']),
})
export type ObsidianEntry = z.infer<typeof obsidianEntrySchema>

export const exportRoutes = {
  /** Saves a text as a Word file, after asking where. Returns false when the user cancels. */
  'export.word.from_markdown': defineRoute({
    input: printableSchema.omit({ title: true }).extend({ fileName: z.string() }),
    output: z.boolean(),
  }),
  /** Like the export to Word, as a PDF file. */
  'export.pdf.from_markdown': defineRoute({ input: printableSchema, output: z.boolean() }),
  /** Like the export to Word, as an Excel file; the first row is the table's header. */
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
