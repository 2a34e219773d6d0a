import { type ImageGenerationSupport, type ImageParamSpec, paramCatalogEntry } from '@shared/data/model'
import { z } from 'zod'

/** What a chat model may ask of the painting model: the parameters that this one takes, within its bounds. */

export const MAX_INPUT_IMAGES = 10

export type ToolMode = 'generate' | 'edit'
const TOOL_MODES: readonly ToolMode[] = ['generate', 'edit']

/** A model of which nothing is known can make pictures and not change them. */
export const getToolModes = (support: ImageGenerationSupport | undefined): ToolMode[] =>
  support ? TOOL_MODES.filter((mode) => support.modes[mode]) : ['generate']

export function buildGenerateImageToolSchema(support?: ImageGenerationSupport) {
  const modes = getToolModes(support)
  const uses = modes.flatMap((mode) =>
    Object.entries(support?.modes[mode]?.supports ?? {}).map(([key, spec]) => ({ key, mode, spec })),
  )
  const shape: Record<string, z.ZodType> = {
    prompt: z.string().trim().min(1).describe('Vivid description of the image to make, or of the change'),
  }
  for (const [key, found] of Map.groupBy(uses, (use) => use.key)) {
    const schemas = found.map(({ spec }) => constrainedParamSchema(key, spec))
    const description = describeParam(
      key,
      found[0]!.spec,
      found.map(({ mode }) => mode),
    )
    const schema = schemas.length === 1 ? schemas[0]! : z.union(schemas)
    shape[key] = schema.optional().describe(description)
  }
  if (modes.includes('edit')) {
    const ids = z
      .array(z.string().trim().min(1))
      .min(1)
      .max(MAX_INPUT_IMAGES)
      .describe(
        'FileEntry id of an existing image to edit or use as a reference. Omit to generate a new image.',
      )
    shape['image_ids'] = modes.includes('generate') ? ids.optional() : ids
  }
  return z.strictObject(shape)
}

function describeParam(key: string, spec: ImageParamSpec, modes: readonly ToolMode[]): string {
  const given = 'default' in spec && spec.default !== undefined ? ` Default: ${spec.default}.` : ''
  const start = `Canonical painting parameter for ${modes.join('/')} mode: ${key}.`
  switch (spec.type) {
    case 'enum':
      return `${start} Allowed values: ${spec.options.join(', ')}.${given}`
    case 'range': {
      const step = spec.step === undefined ? '' : ` Step: ${spec.step}.`
      return `${start} Range: ${spec.min}-${spec.max}.${step}${given}`
    }
    case 'size':
      return `${start} Use WIDTHxHEIGHT with each side between ${spec.minSide} and ${spec.maxSide}.`
    default:
      return start + given
  }
}

const INTEGERS = [
  'maxImages',
  'numImages',
  'numInferenceSteps',
  'outputCompression',
  'safetyTolerance',
  'seed',
]

function constrainedParamSchema(key: string, spec: ImageParamSpec): z.ZodType {
  if (spec.type === 'enum' && spec.options.length > 0) return z.enum(spec.options)
  if (spec.type === 'range') {
    const bounded = z.number().min(spec.min).max(spec.max)
    const stepped = spec.step === undefined ? bounded : bounded.multipleOf(spec.step)
    return INTEGERS.includes(key) ? stepped.int() : stepped
  }
  if (spec.type === 'size') {
    const isInRange = (size: string) =>
      size
        .toLowerCase()
        .split('x')
        .every((side) => Number(side) >= spec.minSide && Number(side) <= spec.maxSide)
    return z
      .string()
      .regex(/^\d+x\d+$/i, 'expected WIDTHxHEIGHT')
      .refine(isInRange, 'size side out of range')
  }
  return paramCatalogEntry(key)?.schema ?? z.unknown()
}
