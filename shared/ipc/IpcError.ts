import { describeFailure } from '../errors/failureKinds'
import { getErrorMessage } from '../utils/errorMessage'

/** Error codes of the protocol itself; domains add their own, which begin with the domain's name. */
export const IpcErrorCode = {
  ROUTE_NOT_FOUND: 'ROUTE_NOT_FOUND',
  VALIDATION_FAILED: 'VALIDATION_FAILED',
  FORBIDDEN_SENDER: 'FORBIDDEN_SENDER',
  INTERNAL: 'INTERNAL',
} as const
export type IpcErrorCode = (typeof IpcErrorCode)[keyof typeof IpcErrorCode]

/** An `IpcError` as it is sent between processes. */
interface SerializedIpcError {
  code: string
  message: string
  data?: unknown
}

/** Response of every typed route. */
export type IpcReply<Data = unknown> = { ok: true; data?: Data } | { ok: false; error: SerializedIpcError }

/** An error that reaches the page unchanged; pages compare `code`. */
export class IpcError extends Error {
  override readonly name = 'IpcError'

  constructor(
    readonly code: string,
    message: string = code,
    readonly data?: unknown,
  ) {
    super(message)
  }

  toJSON(): SerializedIpcError {
    const { code, message, data } = this
    return data === undefined ? { code, message } : { code, message, data }
  }

  static fromJSON({ code, message, data }: SerializedIpcError): IpcError {
    return new IpcError(code, message, data)
  }

  /** Wraps other errors, with their kind where they have a known one. */
  static from(failure: unknown): IpcError {
    if (failure instanceof IpcError) return failure
    const facts = failure instanceof Error ? describeFailure(failure) : undefined
    const data = facts?.kind === 'other' ? undefined : facts
    return new IpcError(IpcErrorCode.INTERNAL, getErrorMessage(failure), data)
  }
}
