import type { IpcInput, IpcOutput, IpcRoute } from '@shared/ipc'
import type { Page } from 'playwright-core'

/** What the page itself gets for a request, whatever it asks for. */
export const requestRoute = (page: Page, route: string, input?: unknown) =>
  page.evaluate(([name, value]) => window.api.ipcApi.request(name as string, value), [route, input])

/** Asks a route of the main process as the page itself does; a failure is thrown. */
export async function askRoute<Route extends IpcRoute>(
  page: Page,
  route: Route,
  input?: IpcInput<Route>,
): Promise<IpcOutput<Route>> {
  const reply = await requestRoute(page, route, input)
  if (!reply.ok) throw new Error(reply.error.message)
  return reply.data as IpcOutput<Route>
}
