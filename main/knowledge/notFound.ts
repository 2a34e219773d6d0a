import { DataApiError, ErrorCode } from '@shared/data/api/errors'

export const isNotFound = (error: unknown): error is DataApiError =>
  error instanceof DataApiError && error.code === ErrorCode.NOT_FOUND
