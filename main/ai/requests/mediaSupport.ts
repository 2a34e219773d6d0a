import { ENDPOINT_TYPE, type EndpointType, isVisionModel, type Model } from '@shared/data/model'

/** What a model takes in beside text. */
export interface MediaCapabilities {
  image: boolean
  audio: boolean
  video: boolean
  file: boolean
}

export function resolveMediaCapabilities(
  model: Pick<Model, 'capabilities' | 'inputModalities'>,
): MediaCapabilities {
  const { capabilities, inputModalities = [] } = model
  return {
    image: isVisionModel(model),
    audio: capabilities.includes('audio-recognition') || inputModalities.includes('audio'),
    video: capabilities.includes('video-recognition') || inputModalities.includes('video'),
    file: capabilities.includes('file-input'),
  }
}

/** What is sent as a file; the rest goes as text. */
export interface NativeFileSupport extends Omit<MediaCapabilities, 'file'> {
  pdf: boolean
  /** Absent: however many. */
  maxPdfPages?: number
  /** Kinds of files beside PDF and common pictures that this API takes as they are; absent: all. */
  takes?: RegExp
}

/** The others know neither sound nor films, whatever the model can do. */
const TAKEN_OVER: Partial<Record<EndpointType, RegExp>> = {
  [ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS]: /^video\/|^audio\/(?:wav|mpeg|mp3)$/,
  [ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT]: /^(?:video|audio)\/|^image\/hei[cf]$/,
}
const NOTHING = /^\b$/

const SMALL_WINDOW = 200_000

export const resolveNativeFileSupport = (
  model: Model,
  pdf: boolean,
  endpointType: EndpointType = ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS,
): NativeFileSupport => ({
  ...resolveMediaCapabilities(model),
  pdf,
  maxPdfPages: (model.contextWindow ?? 0) > SMALL_WINDOW ? 600 : 100,
  takes: TAKEN_OVER[endpointType] ?? NOTHING,
})
