import { KnownError } from '@shared/errors/failureKinds'

/**
 * Hotels and companies answer any request with the page on which one signs in, and a wrong address with the page of
 * whatever stands there: the user should hear of that, and not of a piece that could not be read.
 */
export async function refuseWebPage(response: Response, url: URL): Promise<Response> {
  if (!response.ok || !response.body || !response.headers.get('content-type')?.includes('text/html')) {
    return response
  }
  // Some servers call everything HTML.
  const [answer, look] = response.body.tee()
  if (await beginsWithTag(look)) {
    await answer.cancel()
    throw new KnownError('web_page', `${url.host} answered with a web page`)
  }
  return new Response(answer, response)
}

async function beginsWithTag(stream: ReadableStream<Uint8Array>): Promise<boolean> {
  const reader = stream.getReader()
  const decoder = new TextDecoder()
  try {
    for (;;) {
      const { done, value } = await reader.read()
      const text = decoder.decode(value, { stream: !done }).trimStart()
      if (done || text) return text.startsWith('<')
    }
  } finally {
    void reader.cancel()
  }
}
