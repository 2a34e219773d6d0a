import { createUniqueModelId, type EndpointType, type ModelCapability, type Modality } from '../model'

/** The model service that every profile starts with. */
export const QUOR_PROVIDER_ID = 'zentriin'
export const QUOR_PROVIDER_NAME = 'QuorAI'
/** Set by the build of a distribution that operates the service; otherwise the user enters an address. */
export const QUOR_API_BASE_URL = ''

export interface QuorModel {
  id: string
  name: string
  group: string
  endpointTypes: EndpointType[]
  capabilities?: ModelCapability[]
  inputModalities?: Modality[]
  outputModalities?: Modality[]
}

const chatModel = (id: string): QuorModel => ({
  id,
  name: id.replace(/(?<=\d)-(?=\d)/, '.'),
  group: '对话',
  endpointTypes: ['openai-responses'],
})

export const QUOR_MODELS = [
  chatModel('claude-opus-5-5'),
  chatModel('claude-sonnet-5-5'),
  chatModel('gpt-6-1-sol'),
  chatModel('gpt-6-1-terra'),
  chatModel('gemini-3-8-flash'),
  chatModel('grok-4-7'),
  chatModel('glm-5-4'),
  {
    id: 'gpt-image-2',
    name: 'gpt-image-2',
    group: '生图',
    endpointTypes: ['openai-image-generation'],
    capabilities: ['image-generation'],
    inputModalities: ['text'],
    outputModalities: ['image'],
  },
] as const satisfies readonly QuorModel[]

export const QUOR_DEFAULT_ASSISTANT_MODEL_ID = QUOR_MODELS[0].id
export const QUOR_DEFAULT_MODEL_ID = QUOR_MODELS[2].id
export const QUOR_DEFAULT_UNIQUE_MODEL_ID = createUniqueModelId(QUOR_PROVIDER_ID, QUOR_DEFAULT_MODEL_ID)
