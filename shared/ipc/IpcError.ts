import { describeFailure } from '../errors/failureKinds'
import { getErrorMessage } from '../utils/errorMessage'

/** The codes of the protocol itself; domains add their own, beginning with the domain's word. */
export const IpcErrorCode = {
  ROUTE_NOT_FOUND: 'ROUTE_NOT_FOUND',
  VALIDATION_FAILED: 'VALIDATION_FAILED',
  FORBIDDEN_SENDER: 'FORBIDDEN_SENDER',
  INTERNAL: 'INTERNAL',
} as const
export type IpcErrorCode = (typeof IpcErrorCode)[keyof typeof IpcErrorCode]

/** An `IpcError` on its way between the processes. */
interface SerializedIpcError {
  code: string
  message: string
  data?: unknown
}

/** What every typed route answers. */
export type IpcReply<Data = unknown> = { ok: true; data?: Data } | { ok: false; error: SerializedIpcError }

/** A failure that reaches the page as it is; pages compare `code`. */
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

  /** Of another error its kind goes along, where there is something to say of it. */
  static from(failure: unknown): IpcError {
    if (failure instanceof IpcError) return failure
    const facts = failure instanceof Error ? describeFailure(failure) : undefined
    const data = facts?.kind === 'other' ? undefined : facts
    return new IpcError(IpcErrorCode.INTERNAL, getErrorMessage(failure), data)
  }
}
