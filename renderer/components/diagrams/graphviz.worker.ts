import { instance } from '@viz-js/viz'

const engine = instance()

/** Answers each source with its picture, or with what is wrong with it. */
onmessage = async ({ data }: MessageEvent<string>) => {
  try {
    postMessage({ svg: (await engine).renderString(data, { format: 'svg' }) })
  } catch (error) {
    postMessage({ error: (error as Error).message })
  }
}
