import {
  ENDPOINT_TYPE,
  type EndpointType,
  isModelChatEndpointType,
  MODALITY,
  type Modality,
  type Model,
  MODEL_CAPABILITY,
  type ModelCapability,
} from '@shared/data/model'
import type { Provider } from '@shared/data/provider'

/** What the drawers for models ask, and the fields of a model that answer it. */

type Fields = Partial<Pick<Model, 'endpointTypes' | 'capabilities' | 'inputModalities' | 'outputModalities'>>

// ---- type, abilities and input --------------------------------------------------------------------------

export type PrimaryType = 'text' | 'rerank' | 'embedding' | 'image'
export const PRIMARY_TYPES: readonly PrimaryType[] = ['text', 'embedding', 'rerank', 'image']

const PRIMARY_TYPE_TO_CAPABILITY = {
  rerank: MODEL_CAPABILITY.RERANK,
  embedding: MODEL_CAPABILITY.EMBEDDING,
  image: MODEL_CAPABILITY.IMAGE_GENERATION,
} as const
const MODEL_PRIMARY_TYPE_CAPABILITIES: readonly ModelCapability[] = Object.values(PRIMARY_TYPE_TO_CAPABILITY)

const TOGGLE_TO_CAPABILITY = {
  reasoning: MODEL_CAPABILITY.REASONING,
  tools: MODEL_CAPABILITY.FUNCTION_CALL,
} as const
export type CapabilityToggle = keyof typeof TOGGLE_TO_CAPABILITY
export const CAPABILITY_TOGGLES = Object.keys(TOGGLE_TO_CAPABILITY) as CapabilityToggle[]

export const INPUT_MEDIA = [MODALITY.IMAGE, MODALITY.AUDIO, MODALITY.VIDEO] as const
export type InputMedium = (typeof INPUT_MEDIA)[number]

/** They stood for a medium before models kept their input. */
const INPUT_MODALITY_TO_LEGACY_CAPABILITY: Readonly<Record<InputMedium, ModelCapability>> = {
  [MODALITY.IMAGE]: MODEL_CAPABILITY.IMAGE_RECOGNITION,
  [MODALITY.AUDIO]: MODEL_CAPABILITY.AUDIO_RECOGNITION,
  [MODALITY.VIDEO]: MODEL_CAPABILITY.VIDEO_RECOGNITION,
}
const LEGACY_INPUT_MODALITY_CAPABILITIES: readonly ModelCapability[] = Object.values(
  INPUT_MODALITY_TO_LEGACY_CAPABILITY,
)

/** Kinds of models that only a service's own list can name. */
const UNEDITABLE_MODEL_TYPE_CAPABILITIES: readonly ModelCapability[] = [
  MODEL_CAPABILITY.AUDIO_GENERATION,
  MODEL_CAPABILITY.AUDIO_TRANSCRIPT,
  MODEL_CAPABILITY.VIDEO_GENERATION,
]

export interface ModelClassification {
  /** Null: a kind that the drawers can't change. */
  primaryType: PrimaryType | null
  capabilities: ReadonlySet<CapabilityToggle>
  inputModalities: ReadonlySet<InputMedium>
}

const capsToToggleSet = (capabilities: readonly ModelCapability[]): Set<CapabilityToggle> =>
  new Set(CAPABILITY_TOGGLES.filter((toggle) => capabilities.includes(TOGGLE_TO_CAPABILITY[toggle])))

export function getInitialModelClassification({
  capabilities = [],
  inputModalities = [],
}: Fields = {}): ModelClassification {
  const primaryType =
    (['rerank', 'embedding', 'image'] as const).find((type) =>
      capabilities.includes(PRIMARY_TYPE_TO_CAPABILITY[type]),
    ) ??
    (capabilities.some((capability) => UNEDITABLE_MODEL_TYPE_CAPABILITIES.includes(capability))
      ? null
      : 'text')
  const accepts = (medium: InputMedium) =>
    inputModalities.includes(medium) || capabilities.includes(INPUT_MODALITY_TO_LEGACY_CAPABILITY[medium])
  return {
    primaryType,
    capabilities: capsToToggleSet(capabilities),
    inputModalities: new Set(INPUT_MEDIA.filter(accepts)),
  }
}

export function buildModelCapabilities(
  current: readonly ModelCapability[],
  { primaryType, capabilities }: ModelClassification,
): ModelCapability[] {
  const managed = new Set<ModelCapability>([
    ...MODEL_PRIMARY_TYPE_CAPABILITIES,
    ...LEGACY_INPUT_MODALITY_CAPABILITIES,
    ...Object.values(TOGGLE_TO_CAPABILITY),
    ...(primaryType ? UNEDITABLE_MODEL_TYPE_CAPABILITIES : []),
  ])
  return [
    ...current.filter((capability) => !managed.has(capability)),
    ...(primaryType && primaryType !== 'text' ? [PRIMARY_TYPE_TO_CAPABILITY[primaryType]] : []),
    ...CAPABILITY_TOGGLES.filter((toggle) => capabilities.has(toggle)).map(
      (toggle) => TOGGLE_TO_CAPABILITY[toggle],
    ),
  ]
}

const isInputMedium = (modality: Modality): modality is InputMedium =>
  (INPUT_MEDIA as readonly Modality[]).includes(modality)

export const buildModelInputModalities = (
  current: readonly Modality[],
  { inputModalities }: ModelClassification,
): Modality[] => [
  ...current.filter((modality) => !isInputMedium(modality)),
  ...INPUT_MEDIA.filter((medium) => inputModalities.has(medium)),
]

const isSameSet = <Item>(left: ReadonlySet<Item>, right: ReadonlySet<Item>) =>
  left.size === right.size && [...left].every((item) => right.has(item))

export const areModelClassificationsEqual = (
  left: ModelClassification,
  right: ModelClassification,
): boolean =>
  left.primaryType === right.primaryType &&
  isSameSet(left.capabilities, right.capabilities) &&
  isSameSet(left.inputModalities, right.inputModalities)

// ---- purpose --------------------------------------------------------------------------------------------

export const PURPOSES = ['chat', 'image-generation', 'image-edit'] as const
export type Purpose = (typeof PURPOSES)[number]

export const PURPOSE_LABEL_KEYS: Readonly<Record<Purpose, { label: string; description: string }>> = {
  chat: {
    label: 'settings.models.add.purpose.chat.label',
    description: 'settings.models.add.purpose.chat.description',
  },
  'image-generation': {
    label: 'settings.models.add.purpose.image_generation.label',
    description: 'settings.models.add.purpose.image_generation.description',
  },
  'image-edit': {
    label: 'settings.models.add.purpose.image_edit.label',
    description: 'settings.models.add.purpose.image_edit.description',
  },
}

export interface PurposeFields {
  endpointTypes: EndpointType[]
  capabilities?: ModelCapability[]
  inputModalities?: Modality[]
  outputModalities?: Modality[]
}

export const toPurposeFields = (model: Fields = {}): PurposeFields => ({
  endpointTypes: [...(model.endpointTypes ?? [])],
  ...(model.capabilities && { capabilities: model.capabilities }),
  ...(model.inputModalities && { inputModalities: model.inputModalities }),
  ...(model.outputModalities && { outputModalities: model.outputModalities }),
})

export function getProviderChatEndpointTypes(
  provider: Pick<Provider, 'defaultChatEndpoint' | 'endpointConfigs'>,
): EndpointType[] {
  const types = [provider.defaultChatEndpoint, ...Object.keys(provider.endpointConfigs ?? {})]
  return [...new Set(types.filter(isModelChatEndpointType))]
}

export function inferModelPurpose({ endpointTypes, capabilities }: PurposeFields): Purpose {
  switch (endpointTypes[0]) {
    case ENDPOINT_TYPE.OPENAI_IMAGE_EDIT:
      return 'image-edit'
    case ENDPOINT_TYPE.OPENAI_IMAGE_GENERATION:
      return 'image-generation'
    case undefined:
      return capabilities?.includes(MODEL_CAPABILITY.IMAGE_GENERATION) ? 'image-generation' : 'chat'
    default:
      return 'chat'
  }
}

const without = <Item>(list: Item[] | undefined, item: Item) => list?.filter((other) => other !== item)
const withItem = <Item>(list: Item[] | undefined, item: Item) => [...new Set([...(list ?? []), item])]

interface ApplyPurposeOptions {
  previousPurpose?: Purpose
  chatEndpointType?: EndpointType | undefined
}

/** The fields of a model that is used for something else from now on. */
export function applyModelPurpose(
  fields: PurposeFields,
  purpose: Purpose,
  { previousPurpose = inferModelPurpose(fields), chatEndpointType }: ApplyPurposeOptions = {},
): PurposeFields {
  let { capabilities, inputModalities, outputModalities } = fields
  if (previousPurpose !== 'chat') {
    capabilities = without(capabilities, MODEL_CAPABILITY.IMAGE_GENERATION)
    outputModalities = without(outputModalities, MODALITY.IMAGE)
    const seesPictures = capabilities?.includes(MODEL_CAPABILITY.IMAGE_RECOGNITION)
    if (previousPurpose === 'image-edit' && !seesPictures)
      inputModalities = without(inputModalities, MODALITY.IMAGE)
  }
  if (purpose !== 'chat') {
    capabilities = withItem(capabilities, MODEL_CAPABILITY.IMAGE_GENERATION)
    outputModalities = withItem(outputModalities, MODALITY.IMAGE)
    if (purpose === 'image-edit') inputModalities = withItem(inputModalities, MODALITY.IMAGE)
  }
  const usualChat =
    fields.endpointTypes.find(isModelChatEndpointType) ?? ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS
  const endpointType = {
    chat: chatEndpointType ?? usualChat,
    'image-generation': ENDPOINT_TYPE.OPENAI_IMAGE_GENERATION,
    'image-edit': ENDPOINT_TYPE.OPENAI_IMAGE_EDIT,
  }[purpose]
  return {
    endpointTypes: [endpointType],
    ...(capabilities && { capabilities }),
    ...(inputModalities && { inputModalities }),
    ...(outputModalities && { outputModalities }),
  }
}

/** A picture purpose makes a picture model, and chatting makes a text model of one. */
export function followPurpose(type: PrimaryType | null, purpose: Purpose): PrimaryType | null {
  if (purpose !== 'chat') return 'image'
  return type === 'image' ? 'text' : type
}

// ---- ids ------------------------------------------------------------------------------------------------

/** People type lists of ids, in China with their own comma. */
export const splitModelIds = (text: string): string[] => [
  ...new Set(
    text
      .replaceAll('，', ',')
      .split(',')
      .map((id) => id.trim())
      .filter(Boolean),
  ),
]

/** The digits of a count that can be kept: from one up, and no more than numbers hold exactly. */
export const onlyDigits = (text: string): string => text.replace(/\D/g, '').replace(/^0+/, '').slice(0, 15)
