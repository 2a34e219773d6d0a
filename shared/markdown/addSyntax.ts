import type { Extension } from 'micromark-util-types'
import type { Processor } from 'unified'

/** Adds a syntax extension to the Markdown parser; the latest one has precedence. */
export function addSyntax(processor: Processor, extension: Extension): void {
  const data = processor.data() as { micromarkExtensions?: Extension[] }
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), extension]
}

/** Token types of other extensions that ours create too. */
declare module 'micromark-util-types' {
  interface TokenTypeMap {
    literalAutolink: 'literalAutolink'
    literalAutolinkHttp: 'literalAutolinkHttp'
    literalAutolinkWww: 'literalAutolinkWww'
    mathText: 'mathText'
    mathTextData: 'mathTextData'
    mathTextSequence: 'mathTextSequence'
  }
}
