import { type EndpointType, getRawModelId, type Model } from '@shared/data/model'

/** The model's id as its service knows it, on every endpoint. */
export const resolveWireModelId = (
  model: Pick<Model, 'id' | 'apiModelId'>,
  _endpointType?: EndpointType,
): string => getRawModelId(model)
