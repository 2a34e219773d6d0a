import { EmbeddingModel } from './embedding.ts'
import { loadModel } from './download.ts'
import type { InferenceReply, InferenceRequest, InferenceResult } from './orders.ts'
import { loadRuntime } from './runtimePackage.ts'

/**
 * The process in which models are downloaded and run. A process rather than a thread: the runtime can't be loaded a
 * second time where it has been before, its calls can't be interrupted, and a fault in it would end the application.
 */

const [bindingPath, maxTokens] = process.argv.slice(2) as [string, string]

let embeddingModel: EmbeddingModel | undefined

function getEmbeddingModel(modelDir: string, dtype: string): EmbeddingModel {
  if (embeddingModel?.modelDir !== modelDir)
    embeddingModel = new EmbeddingModel(modelDir, { bindingPath, dtype, maxTokens: Number(maxTokens) })
  return embeddingModel
}

async function answer(request: InferenceRequest): Promise<InferenceResult> {
  const onProgress = createProgress(request.id)
  switch (request.type) {
    case 'load':
      await loadModel(request, onProgress)
      return {}
    case 'loadRuntime':
      await loadRuntime(request, onProgress)
      return {}
    case 'embedding.embed':
      return { embeddings: await getEmbeddingModel(request.modelDir, request.dtype).embed(request.texts) }
    case 'embedding.countTokens':
      return {
        tokenCounts: await getEmbeddingModel(request.modelDir, request.dtype).countTokens(request.texts),
      }
    case 'ocr.recognize': {
      const { recognizeText } = await import('./ocr.ts')
      return { text: await recognizeText(bindingPath, request.models, request.image) }
    }
  }
}

/** Only what a person would notice. */
function createProgress(id: string): (progress: number) => void {
  let last = -1
  return (progress) => {
    if (progress - last < 0.005 && progress < 1) return
    last = progress
    say({ type: 'progress', id, progress })
  }
}

const say = (reply: InferenceReply) => process.connected && process.send!(reply)

let lastAnswer: Promise<unknown> = Promise.resolve()
process.on('message', (request: InferenceRequest) => {
  lastAnswer = lastAnswer.then(async () => {
    const { id } = request
    try {
      say({ type: 'result', id, ...(await answer(request)) })
    } catch (error) {
      const { message, cause } = error as Error
      say({ type: 'error', id, message: cause instanceof Error ? `${message}: ${cause.message}` : message })
    }
  })
})
process.on('disconnect', () => process.exit())
