/** Failures of the layer between the application and the model SDK. */
class AiCoreError extends Error {
  override name = 'AiCoreError'

  constructor(
    readonly code: string,
    message: string,
    readonly context: Record<string, unknown> = {},
    cause?: unknown,
  ) {
    super(message, cause === undefined ? undefined : { cause })
    if (cause instanceof Error) this.stack += `\nCaused by: ${cause.stack}`
  }

  toJSON() {
    const { name, code, message, context, cause } = this
    const reason = cause instanceof Error ? { name: cause.name, message: cause.message } : undefined
    return { name, code, message, context, cause: reason }
  }
}

export class RecursiveDepthError extends AiCoreError {
  override name = 'RecursiveDepthError'

  constructor(requestId: string, currentDepth: number, maxDepth: number) {
    const message = `Maximum recursive depth (${maxDepth}) exceeded at depth ${currentDepth}`
    super('RECURSIVE_DEPTH_EXCEEDED', message, { requestId, currentDepth, maxDepth })
  }
}

export class ModelResolutionError extends AiCoreError {
  override name = 'ModelResolutionError'

  constructor(modelId: string, providerId: string, cause?: unknown) {
    super('MODEL_RESOLUTION_FAILED', `Failed to resolve model: ${modelId}`, { modelId, providerId }, cause)
  }
}

export class ImageModelResolutionError extends Error {
  override readonly name = 'ImageModelResolutionError'

  constructor(
    readonly modelId: string,
    readonly providerId: string,
    cause?: Error,
  ) {
    super(`Failed to resolve image model: ${modelId}`, cause && { cause })
  }
}

/** A turn had to end early, for a reason that the user is told in words. */
export class ToolLoopTerminalError extends Error {
  override readonly name = 'ToolLoopTerminalError'

  constructor(
    message: string,
    /** The translation stands under "error." and this key. */
    readonly i18nKey?: string,
  ) {
    super(message)
  }
}
