import type { Extension } from 'micromark-util-types'
import type { Processor } from 'unified'

/** Has the text read with an extension of the grammar; the latest one is asked first. */
export function addSyntax(processor: Processor, extension: Extension): void {
  const data = processor.data() as { micromarkExtensions?: Extension[] }
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), extension]
}

/** Those of others that our extensions make, too. */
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
