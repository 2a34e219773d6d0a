import { isVisionModel, type Model } from '@shared/data/model'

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
}
