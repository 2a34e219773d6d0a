import type { SerializedError } from '@shared/ai/serializedError'

/** Failures of the model SDK as they arrive from the main process, told apart by their name and fields. */
const kind =
  (name: string, ...fields: string[]) =>
  (value: unknown): value is SerializedError =>
    typeof value === 'object' &&
    value !== null &&
    (value as SerializedError).name === name &&
    fields.every((field) => field in value)

export const isSerializedAiSdkApiCallError = kind('AI_APICallError', 'url', 'requestBodyValues')
export const isSerializedAiSdkDownloadError = kind('AI_DownloadError', 'url')
export const isSerializedAiSdkInvalidArgumentError = kind('AI_InvalidArgumentError', 'parameter', 'value')
export const isSerializedAiSdkInvalidDataContentError = kind('AI_InvalidDataContentError', 'content')
export const isSerializedAiSdkInvalidMessageRoleError = kind('AI_InvalidMessageRoleError', 'role')
export const isSerializedAiSdkInvalidPromptError = kind('AI_InvalidPromptError', 'prompt')
export const isSerializedAiSdkInvalidToolInputError = kind(
  'AI_InvalidToolInputError',
  'toolName',
  'toolInput',
)
export const isSerializedAiSdkJSONParseError = kind('AI_JSONParseError', 'text')
export const isSerializedAiSdkMessageConversionError = kind('AI_MessageConversionError', 'originalMessage')
export const isSerializedAiSdkNoObjectGeneratedError = kind(
  'AI_NoObjectGeneratedError',
  'text',
  'finishReason',
)
export const isSerializedAiSdkNoSuchModelError = kind('AI_NoSuchModelError', 'modelId', 'modelType')
export const isSerializedAiSdkNoSuchProviderError = kind('AI_NoSuchProviderError', 'providerId')
export const isSerializedAiSdkNoSuchToolError = kind('AI_NoSuchToolError', 'toolName')
export const isSerializedAiSdkProviderSpecificError = kind('AI_ProviderSpecificError', 'provider')
export const isSerializedAiSdkRetryError = kind('AI_RetryError', 'reason', 'errors')
export const isSerializedAiSdkToolCallRepairError = kind('AI_ToolCallRepairError', 'originalError')
export const isSerializedAiSdkTypeValidationError = kind('AI_TypeValidationError', 'value')
export const isSerializedAiSdkUnsupportedFunctionalityError = kind(
  'AI_UnsupportedFunctionalityError',
  'functionality',
)

const allKinds = [
  isSerializedAiSdkApiCallError,
  isSerializedAiSdkDownloadError,
  isSerializedAiSdkInvalidArgumentError,
  isSerializedAiSdkInvalidDataContentError,
  isSerializedAiSdkInvalidMessageRoleError,
  isSerializedAiSdkInvalidPromptError,
  isSerializedAiSdkInvalidToolInputError,
  isSerializedAiSdkJSONParseError,
  isSerializedAiSdkMessageConversionError,
  isSerializedAiSdkNoObjectGeneratedError,
  isSerializedAiSdkNoSuchModelError,
  isSerializedAiSdkNoSuchProviderError,
  isSerializedAiSdkNoSuchToolError,
  isSerializedAiSdkProviderSpecificError,
  isSerializedAiSdkRetryError,
  isSerializedAiSdkToolCallRepairError,
  isSerializedAiSdkTypeValidationError,
  isSerializedAiSdkUnsupportedFunctionalityError,
]

export const isSerializedAiSdkErrorUnion = (value: unknown): value is SerializedError =>
  allKinds.some((isKind) => isKind(value))
