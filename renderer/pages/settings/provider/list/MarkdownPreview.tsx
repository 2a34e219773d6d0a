import { Markdown } from '@renderer/components/message/markdown/MarkdownCore'
import { withChatPlugins } from '@renderer/components/message/markdown/syntax/plugins'

const plugins = withChatPlugins({ singleDollarMath: true })

/** Loaded with the first note, since it brings formulas along. */
export default function MarkdownPreview({ text }: { text: string }) {
  return (
    <Markdown id="provider-notes" plugins={plugins}>
      {text}
    </Markdown>
  )
}
