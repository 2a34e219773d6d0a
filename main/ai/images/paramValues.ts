/** The painting parameters that the SDK's image call takes itself, and those that only the service knows. */

export type ParamValues = Record<string, unknown>

export interface StructuredValues {
  n?: number
  size?: string
  seed?: number
  aspectRatio?: string
}

const isAutomatic = (value: unknown) => value === 'auto' || value === 'custom'
const toNumber = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : undefined)
const toText = (value: unknown) => (isAutomatic(value) ? undefined : String(value))

const NATIVE_BINDINGS: Partial<
  Record<string, { option: keyof StructuredValues; map(value: unknown): unknown }>
> = {
  numImages: { option: 'n', map: toNumber },
  n: { option: 'n', map: toNumber },
  size: { option: 'size', map: toText },
  seed: { option: 'seed', map: toNumber },
  aspectRatio: { option: 'aspectRatio', map: toText },
}
export const nativeBindingFor = (key: string) =>
  Object.hasOwn(NATIVE_BINDINGS, key) ? NATIVE_BINDINGS[key] : undefined

export const isAbsent = (value: unknown): boolean => value === undefined || value === null || value === ''

export function splitParamValues(values: ParamValues): {
  structured: StructuredValues
  vendorBag: ParamValues
} {
  const structured: Record<string, unknown> = {}
  const vendorBag: ParamValues = {}
  for (const [key, value] of Object.entries(values)) {
    if (isAbsent(value)) continue
    const binding = nativeBindingFor(key)
    if (!binding) vendorBag[key] = value
    else {
      const mapped = binding.map(value)
      if (!isAbsent(mapped)) structured[binding.option] = mapped
    }
  }
  return { structured, vendorBag }
}

/** Services write "1024x768" and "1024*768"; some know names such as "2K" instead. */
export const toRequestSize = (size: string | undefined): string | undefined =>
  size?.replace(/^(\d+)\s*[*×X]\s*(\d+)$/, '$1x$2')

export const isPixelSize = (size: string | undefined): size is `${number}x${number}` =>
  size !== undefined && /^\d+x\d+$/.test(size)
