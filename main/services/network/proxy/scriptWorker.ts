import { parentPort, workerData } from 'node:worker_threads'

import { PacProxyAgent } from 'pac-proxy-agent'

/**
 * Asks a downloaded proxy script. The script itself runs in an interpreter without any access, and this thread can be
 * ended when it doesn't come back.
 */
const agent = new PacProxyAgent(workerData as 'pac+https://', { sandbox: { alert: () => {} } })

const FRESH_MS = 10 * 60_000
const RETRY_MS = 30_000
type Script = ReturnType<typeof agent.getResolver>
let script: Script | undefined
let loadAgainAt = 0

function loadScript(): Script {
  if (script && Date.now() < loadAgainAt) return script
  script = agent.getResolver()
  loadAgainAt = Date.now() + FRESH_MS
  script.catch(() => (loadAgainAt = Date.now() + RETRY_MS))
  return script
}

parentPort!.on('message', async ({ id, url }: { id: number; url: string }) => {
  try {
    const findProxy = await loadScript()
    // Some scripts answer null where they mean that no proxy is needed.
    parentPort!.postMessage({ id, answer: String(await findProxy(url)) })
  } catch (error) {
    parentPort!.postMessage({ id, error: String(error) })
  }
})
