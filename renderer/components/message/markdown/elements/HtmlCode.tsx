import { use } from 'react'

import { useOptionalMessageListActions } from '@renderer/components/message-list'

import { MessageHtmlArtifact } from '../../artifact/MessageHtmlArtifact'
import { CodeBlock, type CodeBlockProps } from '../../code/CodeBlock'
import { IsStreamingContext, useChatMarkdownRender } from '../context'

/** What makes HTML a page rather than an example of a few tags. */
const PAGE = /<(?:!doctype|html|head|body|script|style|canvas)[\s>]/i

/** Code that is HTML: as a page where the text shows such, else as code. */
export function HtmlCode({ id, code, isOpen = false }: Omit<CodeBlockProps, 'language'>) {
  const text = useChatMarkdownRender()
  const actions = useOptionalMessageListActions()
  const isStreaming = isOpen && use(IsStreamingContext)
  if (!text?.inlineHtmlPreviewMode) return <CodeBlock id={id} code={code} language="html" isOpen={isOpen} />
  const { blockId } = text
  const save = id && actions?.saveCodeBlock
  return (
    <MessageHtmlArtifact
      // The rest of the id names the code, which may change.
      artifactId={id && `${blockId}:${id.split('-', 1)[0]}`}
      html={code}
      kind={PAGE.test(code) ? 'document' : 'fragment'}
      isStreaming={isStreaming}
      editable={Boolean(save)}
      onSave={save ? (newContent) => save({ msgBlockId: blockId, codeBlockId: id, newContent }) : undefined}
    />
  )
}
