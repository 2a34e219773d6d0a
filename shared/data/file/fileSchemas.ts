import { z } from 'zod'

const ABSOLUTE = /^(?:\/|[A-Za-z]:[\\/]|\\\\[^\\/]+\\[^\\/]+)/

export const AbsoluteFilePathSchema = z
  .string()
  .min(1)
  .refine((path) => !path.includes('\0'), 'must not contain null bytes')
  .refine((path) => ABSOLUTE.test(path), 'must be an absolute filesystem path')
  .brand<'AbsoluteFilePath'>()
export type AbsoluteFilePath = z.infer<typeof AbsoluteFilePathSchema>

/** A data URI with Base64 content. */
export const Base64StringSchema = z.string().regex(/^data:[^;,]+;base64,[^\r\n]+$/)

export const UrlStringSchema = z.url({ protocol: /^https?$/ }).regex(/^https?:\/\//)

/** An extension without its dot, as records store it: "pdf". */
export const SafeExtSchema = z
  .string()
  .min(1)
  .max(255)
  .refine((ext) => !ext.includes('\0'), 'Extension must not contain null bytes')
  .refine((ext) => !/[\\/]/.test(ext), 'Extension must not contain path separators')
  .refine((ext) => !ext.includes('.'), 'Extension must be bare (no dots), e.g. "pdf" not ".pdf"')
  .refine((ext) => !/\s/.test(ext), 'Extension must not contain whitespace')

/** State of a file when it was read; overwriting it is safe only while this still matches. */
export const FileVersionSchema = z.strictObject({ mtime: z.number(), size: z.number().int().nonnegative() })
export type FileVersion = z.infer<typeof FileVersionSchema>

const common = {
  size: z.number().int().nonnegative(),
  createdAt: z.number().nonnegative(),
  modifiedAt: z.number().nonnegative(),
}
const file = { ...common, kind: z.literal('file'), mime: z.string() }
const side = z.number().nonnegative().optional()

export const PhysicalFileMetadataSchema = z.discriminatedUnion('kind', [
  z.strictObject({ ...common, kind: z.literal('directory') }),
  z.discriminatedUnion('type', [
    z.strictObject({ ...file, type: z.literal('image'), width: side, height: side }),
    z.strictObject({
      ...file,
      type: z.literal('document'),
      pageCount: z.number().int().nonnegative().optional(),
    }),
    z.strictObject({ ...file, type: z.literal('text'), encoding: z.string().optional() }),
    z.strictObject({ ...file, type: z.enum(['audio', 'video', 'other']) }),
  ]),
])
export type PhysicalFileMetadata = z.infer<typeof PhysicalFileMetadataSchema>
