import { parseArgs } from 'node:util'

import { HINT } from './friendly.ts'
import { startModelServer } from './index.ts'

/**
 * `node tests/modelServer/run.ts --port 4123`: a model service on this machine, to try the application with. `--as groq`
 * refuses what that service refuses.
 */
const { values } = parseArgs({
  options: { port: { type: 'string', default: '4123' }, as: { type: 'string' } },
})
const server = await startModelServer({ port: Number(values.port), as: values.as })

console.log(`The model server listens at ${server.url}.

Add a provider with this address and any key. It speaks OpenAI, Anthropic, Gemini and Ollama.
${HINT}`)
