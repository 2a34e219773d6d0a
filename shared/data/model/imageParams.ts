import { z } from 'zod'

/**
 * Image parameters, each under one name, whatever a vendor calls it. A model's support record says which of them it
 * accepts, per mode and within which bounds.
 */

const blankToAbsent = (value: unknown) => (value === '' || value === null ? undefined : value)

export const optString = z.string().optional()
export const optBool = z.boolean().optional()
export const optNumber = z.preprocess(blankToAbsent, z.number().optional())
export const optInt = z.preprocess(blankToAbsent, z.number().int().optional())

type ParamSchema = typeof optString | typeof optBool | typeof optNumber

const entry = <Schema extends ParamSchema>(schema: Schema, wire?: string) => ({ schema, wire })

export const IMAGE_PARAM_CATALOG = {
  addWatermark: entry(optBool, 'watermark'),
  aspectRatio: entry(optString),
  background: entry(optString),
  bottomScale: entry(optNumber),
  cfg: entry(optNumber),
  customSize: entry(optString),
  detail: entry(optNumber),
  enableInterleave: entry(optBool),
  function: entry(optString),
  guidanceScale: entry(optNumber),
  imageResolution: entry(optString, 'size'),
  imageWeight: entry(optNumber),
  isSketch: entry(optBool),
  leftScale: entry(optNumber),
  magicPromptOption: entry(optBool),
  maxImages: entry(optInt),
  moderation: entry(optString),
  negativePrompt: entry(optString),
  numImages: entry(optInt),
  numInferenceSteps: entry(optInt),
  outputFormat: entry(optString),
  outputCompression: entry(optInt),
  personGeneration: entry(optString),
  promptEnhancement: entry(optBool),
  promptExtend: entry(optBool),
  quality: entry(optString),
  resolution: entry(optString),
  refMode: entry(optString),
  refStrength: entry(optNumber),
  renderingSpeed: entry(optString),
  resemblance: entry(optNumber),
  rightScale: entry(optNumber),
  safetyTolerance: entry(optInt),
  seed: entry(optInt),
  sequentialImageGeneration: entry(optString),
  size: entry(optString),
  sourceLang: entry(optString),
  strength: entry(optNumber),
  style: entry(optString),
  styleType: entry(optString),
  targetLang: entry(optString),
  thinkingMode: entry(optBool),
  topScale: entry(optNumber),
  upscaleFactor: entry(optNumber),
}
type ImageParamKey = keyof typeof IMAGE_PARAM_CATALOG
const IMAGE_PARAM_CATALOG_KEYS = Object.keys(IMAGE_PARAM_CATALOG) as ImageParamKey[]

export const isImageParamKey = (key: string): key is ImageParamKey => Object.hasOwn(IMAGE_PARAM_CATALOG, key)

export const paramCatalogEntry = (key: string): { schema: ParamSchema; wire?: string } | undefined =>
  isImageParamKey(key) ? IMAGE_PARAM_CATALOG[key] : undefined

/** The name under which a vendor's request takes a parameter. */
export const wireName = (key: string): string => paramCatalogEntry(key)?.wire ?? key

const ImageParamSpecSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('enum'),
    options: z.array(z.string()),
    default: z.string().optional(),
    /** Shows the options as buttons, with this many `columns`, instead of a list. */
    render: z.string().optional(),
    columns: z.int().positive().optional(),
  }),
  z.object({
    type: z.literal('range'),
    min: z.number(),
    max: z.number(),
    step: z.number().optional(),
    default: z.number().optional(),
  }),
  z.object({
    type: z.literal('size'),
    minSide: z.number(),
    maxSide: z.number(),
    /** Parameter in which the chosen size is sent. */
    pairedEnumKey: z.string().optional(),
  }),
  z.object({ type: z.literal('switch'), default: z.boolean().optional() }),
  z.object({ type: z.literal('text'), multiline: z.boolean().optional() }),
])
export type ImageParamSpec = z.infer<typeof ImageParamSpecSchema>

export const ImageGenerationSupportSchema = z.object({
  /** "generate", "edit" and modes of single vendors ("remix", "upscale"). */
  modes: z.record(
    z.string(),
    z.object({
      supports: z.record(z.string(), ImageParamSpecSchema),
      requirePrompt: z.boolean().optional(),
      maxInputImages: z.number().int().positive().optional(),
      vendorTransport: z.object({ endpoint: z.string(), isSync: z.boolean().optional() }).optional(),
    }),
  ),
})
export type ImageGenerationSupport = z.infer<typeof ImageGenerationSupportSchema>

export function applyConstraints(schema: z.ZodType, spec: ImageParamSpec): z.ZodType {
  if (spec.type === 'enum') {
    // "custom" means that the size is in separate width and height fields.
    const isOffered = (value: unknown) =>
      value == null || value === 'custom' || spec.options.includes(String(value as string | number))
    return schema.refine(isOffered, 'value not in supported options')
  }
  if (spec.type === 'range') {
    const isInRange = (value: unknown) =>
      value == null || (Number(value) >= spec.min && Number(value) <= spec.max)
    return schema.refine(isInRange, 'value out of range')
  }
  return schema
}

/**
 * Schema for the parameters of one model and mode. Parsing never fails on a value: what the model doesn't accept is
 * dropped, what the catalogue doesn't know is kept.
 */
export function buildParamsSchema(support?: ImageGenerationSupport | null, mode = 'generate') {
  const shape: Record<string, z.ZodType> = {}
  for (const key of IMAGE_PARAM_CATALOG_KEYS) shape[key] = lenient(IMAGE_PARAM_CATALOG[key].schema)

  for (const [key, spec] of Object.entries(support?.modes[mode]?.supports ?? {})) {
    if (!isImageParamKey(key)) continue
    shape[key] = lenient(applyConstraints(IMAGE_PARAM_CATALOG[key].schema, spec))
    if (spec.type !== 'size') continue
    const side = z.preprocess(blankToAbsent, z.number().min(spec.minSide).max(spec.maxSide).optional())
    shape[`${key}_width`] = lenient(side)
    shape[`${key}_height`] = lenient(side)
  }
  return z.looseObject(shape)
}

const lenient = (schema: z.ZodType) => schema.optional().catch(undefined)
