import type { IpcInput, IpcOutput, IpcRoute } from '@shared/ipc'
import type { Page } from 'playwright-core'

/** Asks a route of the main process as the page itself does; a failure is thrown. */
export async function askRoute<Route extends IpcRoute>(
  page: Page,
  route: Route,
  input?: IpcInput<Route>,
): Promise<IpcOutput<Route>> {
  const reply = await page.evaluate(([name, value]) => window.api.ipcApi.request(name as string, value), [
    route,
    input,
  ] as unknown[])
  if (!reply.ok) throw new Error(reply.error.message)
  return reply.data as IpcOutput<Route>
}
