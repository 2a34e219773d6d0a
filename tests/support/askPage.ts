import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'

interface Target {
  url: string
  webSocketDebuggerUrl: string
}

/**
 * Asks a page of a running program something and waits for the answer. Unlike Playwright, which makes every page believe
 * that it has the focus, this leaves the page as it is for its user.
 */
export async function askPage<Answer>(
  debugPort: number,
  address: string,
  expression: string,
): Promise<Answer> {
  const socket = new WebSocket((await findTarget(debugPort, address)).webSocketDebuggerUrl)
  await once(socket, 'open')
  const reply = once(socket, 'message') as Promise<[MessageEvent<string>]>
  const params = { expression, awaitPromise: true, returnByValue: true }
  socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }))
  const [{ data }] = await reply
  socket.close()
  const { result } = JSON.parse(data) as {
    result: { result: { value: Answer }; exceptionDetails?: { exception: { description: string } } }
  }
  if (result.exceptionDetails) throw new Error(result.exceptionDetails.exception.description)
  return result.result.value
}

async function findTarget(debugPort: number, address: string): Promise<Target> {
  for (let tries = 0; tries < 200; tries++) {
    const answer = await fetch(`http://127.0.0.1:${debugPort}/json`).catch(() => undefined)
    const targets = ((await answer?.json()) ?? []) as Target[]
    const target = targets.find(({ url }) => url.includes(address))
    if (target) return target
    await delay(50)
  }
  throw new Error(`No page has "${address}" in its address`)
}
