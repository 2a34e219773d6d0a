import { isRecord } from '@shared/utils/isRecord'

import { isAbsent, isPixelSize, nativeBindingFor, type ParamValues, toRequestSize } from './paramValues'
import { toServiceName } from '../providers/images/parameterNames'

/** How each SDK provider wants to hear of the painting parameters that its image call has no place for. */

type Body = Record<string, unknown>

interface FieldRule {
  to?: string
  map?(value: unknown, all: ParamValues): unknown
  contribute?(value: unknown, all: ParamValues): Body
}

interface Profile {
  /** Copied under the names that services use. */
  forward?: readonly string[]
  fields?: Readonly<Record<string, FieldRule>>
}

interface VendorRegistration {
  /** Where the provider looks for its options. */
  key?: string
  profile: Profile
  /** Whatever else the user has set goes along as well. */
  passthrough?: 'canonical' | 'service'
  dualOpenAI?: boolean
  also?: readonly { key: string; profile: Profile }[]
}

const same = (...keys: string[]) => Object.fromEntries(keys.map((key) => [key, { to: key }]))

const OPENAI: VendorRegistration = {
  key: 'openai',
  profile: {
    fields: same('quality', 'style', 'background', 'moderation', 'outputFormat', 'outputCompression'),
  },
}
const GOOGLE_PROFILE: Profile = {
  fields: {
    personGeneration: { to: 'personGeneration' },
    imageResolution: { contribute: (imageSize) => ({ imageConfig: { imageSize } }) },
  },
}
/** Names such as "2K" have no place in the SDK's call. */
const namedSize: FieldRule = {
  to: 'size',
  map: (size) => (isPixelSize(toRequestSize(String(size))) ? undefined : size),
}
const GATEWAY: VendorRegistration = { profile: { fields: { size: namedSize } }, passthrough: 'canonical' }

export const DEFAULT_DIFFUSION_REGISTRATION: VendorRegistration = {
  profile: { fields: { size: namedSize } },
  passthrough: 'service',
}

export const WIRE_REGISTRY: Readonly<Partial<Record<string, VendorRegistration>>> = {
  openai: OPENAI,
  'openai-chat': OPENAI,
  azure: OPENAI,
  'azure-responses': OPENAI,
  google: { profile: GOOGLE_PROFILE },
  'google-vertex': {
    key: 'vertex',
    profile: GOOGLE_PROFILE,
    also: [{ key: 'google', profile: GOOGLE_PROFILE }],
  },
  gateway: { key: 'google', profile: GOOGLE_PROFILE, also: [{ key: 'openai', profile: OPENAI.profile }] },
  xai: { profile: { forward: ['resolution', 'quality', 'outputFormat'] } },
  'xai-responses': { key: 'xai', profile: { forward: ['resolution', 'quality', 'outputFormat'] } },
  minimax: {
    profile: {
      fields: { addWatermark: { to: 'aigc_watermark' }, promptEnhancement: { to: 'prompt_optimizer' } },
    },
  },
  aihubmix: GATEWAY,
  newapi: GATEWAY,
  zentriin: GATEWAY,
  'zentriin-chat': GATEWAY,
}

export function buildVendorProviderOptions(
  sdkProviderId: string,
  values: ParamValues,
  { key = sdkProviderId, profile, passthrough, dualOpenAI, also = [] }: VendorRegistration,
  vendorBag: ParamValues = {},
): Record<string, Body> {
  const mapped = buildImageRequest(values, profile)
  const extras = passthrough ? extrasOf(vendorBag, profile, passthrough) : {}
  const options: [string, Body][] = [
    [key, { ...extras, ...mapped }],
    ...(dualOpenAI ? [['openai', mapped] as [string, Body]] : []),
    ...also.map((other) => [other.key, buildImageRequest(values, other.profile)] as [string, Body]),
  ]
  return Object.fromEntries(options.filter(([, body]) => Object.keys(body).length > 0))
}

function extrasOf(bag: ParamValues, { forward = [], fields = {} }: Profile, names: 'canonical' | 'service') {
  const others = Object.entries(bag).filter(
    ([name, value]) =>
      (!isSkipped(value) || MEANS_AUTO.has(name)) &&
      !forward.includes(name) &&
      !(name in fields) &&
      !nativeBindingFor(name),
  )
  return Object.fromEntries(
    others.map(([name, value]) => [names === 'service' ? toServiceName(name) : name, value]),
  )
}

/** Here "auto" is a wish like any other: left to itself, the service makes one picture. */
const MEANS_AUTO: ReadonlySet<string> = new Set(['sequentialImageGeneration'])

/** Left to the service. */
const isSkipped = (value: unknown) => isAbsent(value) || value === 'auto'

function buildImageRequest(values: ParamValues, { forward = [], fields = {} }: Profile): Body {
  const body: Body = {}
  for (const key of forward) if (!isSkipped(values[key])) body[toServiceName(key)] = values[key]
  for (const [key, { to, map, contribute }] of Object.entries(fields)) {
    const value = values[key]
    if (isSkipped(value)) continue
    if (contribute) mergeContribution(body, contribute(value, values))
    else if (to) {
      const mapped = map ? map(value, values) : value
      if (mapped !== undefined) body[to] = mapped
    }
  }
  return body
}

function mergeContribution(body: Body, contribution: Body): void {
  for (const [key, value] of Object.entries(contribution)) {
    if (!isRecord(value)) {
      if (!isSkipped(value)) body[key] = value
      continue
    }
    const inner = isRecord(body[key]) ? body[key] : {}
    mergeContribution(inner, value)
    if (Object.keys(inner).length > 0) body[key] = inner
  }
}
