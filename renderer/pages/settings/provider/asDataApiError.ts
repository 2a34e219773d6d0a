import {
  type DataApiError,
  isDataApiError,
  isSerializedDataApiError,
  toDataApiError,
} from '@shared/data/api/errors'

/** The data API's own answer, also when it came as plain data. */
export const asDataApiError = (error: unknown): DataApiError | undefined =>
  isDataApiError(error) || isSerializedDataApiError(error) ? toDataApiError(error) : undefined
