import { IpcError, IpcErrorCode } from '@shared/ipc/IpcError'
import type { HandlerContext, HandlersOf, RouteTable } from '@shared/ipc/define'

/** Finds a route by its name, checks the input against its schema and calls its handler. */
export class IpcRouter<Table extends RouteTable> {
  constructor(
    private readonly routes: Table,
    private readonly handlers: HandlersOf<Table>,
  ) {}

  async dispatch(route: string, input: unknown, context: HandlerContext): Promise<unknown> {
    if (!Object.hasOwn(this.routes, route)) {
      throw new IpcError(IpcErrorCode.ROUTE_NOT_FOUND, `Unknown IpcApi route: ${route}`)
    }
    const checked = this.routes[route]!.input.safeParse(input)
    if (!checked.success) {
      throw new IpcError(IpcErrorCode.VALIDATION_FAILED, `Invalid input for ${route}`, {
        issues: checked.error.issues,
      })
    }
    return this.handlers[route]!(checked.data as never, context)
  }
}
