import type { EndpointType } from '@shared/data/model'

export const endpointLabelKey = (type: EndpointType): string => `endpoint_type.${type.replaceAll('-', '_')}`
