import type { ImageModelV4, ImageModelV4CallOptions, JSONObject } from '@ai-sdk/provider'
import { isRecord } from '@shared/utils/isRecord'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

/** Gateways get the portable parameters under names of their own; Google's models want them in Google's. */

type Bag = Record<string, unknown>
type CallOptions = ImageModelV4CallOptions

interface Wishes {
  aspectRatio: unknown
  personGeneration: unknown
  imageSize: unknown
}

const firstOf = (...values: unknown[]) => values.find((value) => value !== undefined && value !== null)

const RATIOS = ['1:1', '2:3', '3:2', '3:4', '4:3', '4:5', '5:4', '9:16', '16:9', '21:9'] as const
type Ratio = (typeof RATIOS)[number]
const valueOf = (ratio: string) => {
  const [width = NaN, height = NaN] = ratio.split(/[:x*]/i).map(Number)
  return width / height
}

/** "1024x1024" is "1:1"; a size between two ratios takes the nearer one. */
function normalizeAspectRatio(value: unknown): Ratio | undefined {
  if (typeof value !== 'string') return undefined
  const known = RATIOS.find((ratio) => ratio === value)
  const wanted = valueOf(value.replace(/^ASPECT_(\d+)_(\d+)$/, '$1:$2'))
  if (known || !(wanted > 0 && wanted < Infinity)) return known
  const distance = (ratio: Ratio) => Math.abs(Math.log(valueOf(ratio) / wanted))
  return RATIOS.reduce((best, ratio) => (distance(ratio) < distance(best) ? ratio : best))
}

function normalizePersonGeneration(value: unknown): string | undefined {
  const text = typeof value === 'string' ? value.toLowerCase() : ''
  return /^(?:dont_allow|allow_adult|allow_all)$/.test(text) ? text : undefined
}

function normalizeImageSize(value: unknown): string | undefined {
  const text = typeof value === 'string' ? value.toUpperCase() : ''
  return /^[124]K$/.test(text) ? text : undefined
}

export const withGoogleImageOptions = (model: ImageModelV4, key: string, isGemini: boolean): ImageModelV4 =>
  withOptions(model, isGemini, ({ providerOptions }) => {
    const bag: Bag = { ...providerOptions['openai'], ...providerOptions[key] }
    return {
      aspectRatio: firstOf(bag['aspectRatio'], bag['aspect_ratio']),
      personGeneration: firstOf(bag['personGeneration'], bag['person_generation']),
      imageSize: imageSizeOf(bag),
    }
  })

export const withAihubmixGoogleImageOptions = (model: ImageModelV4, isGemini: boolean): ImageModelV4 =>
  withOptions(model, isGemini, ({ providerOptions: { aihubmix = {}, openai = {} } }) => ({
    aspectRatio: firstOf(aihubmix['aspectRatio'], aihubmix['aspect_ratio'], openai['aspectRatio']),
    personGeneration: firstOf(
      aihubmix['personGeneration'],
      aihubmix['person_generation'],
      openai['personGeneration'],
    ),
    imageSize: imageSizeOf(aihubmix),
  }))

const imageSizeOf = (bag: Bag) =>
  firstOf(bag['imageResolution'], bag['imageSize'], bag['image_size'], bag['resolution'])

const withOptions = (
  model: ImageModelV4,
  isGemini: boolean,
  findWishes: (options: CallOptions) => Wishes,
): ImageModelV4 => ({
  specificationVersion: model.specificationVersion,
  provider: model.provider,
  modelId: model.modelId,
  maxImagesPerCall: model.maxImagesPerCall,
  doGenerate(options) {
    const wishes = findWishes(options)
    const aspectRatio =
      options.aspectRatio ?? normalizeAspectRatio(options.size) ?? normalizeAspectRatio(wishes.aspectRatio)
    const imageSize = normalizeImageSize(wishes.imageSize)
    const given: Bag = options.providerOptions['google'] ?? {}
    const imageConfig = isRecord(given['imageConfig']) ? given['imageConfig'] : {}
    const personGeneration = normalizePersonGeneration(wishes.personGeneration)
    const google = { ...withoutAbsent({ aspectRatio, personGeneration }), ...given }
    const config = { ...imageConfig, ...withoutAbsent({ aspectRatio, imageSize }) }
    if (isGemini && Object.keys(config).length > 0) Object.assign(google, { imageConfig: config })
    return model.doGenerate({
      ...options,
      ...(aspectRatio && { aspectRatio, size: undefined }),
      providerOptions: { ...options.providerOptions, google: google as JSONObject },
    })
  },
})
