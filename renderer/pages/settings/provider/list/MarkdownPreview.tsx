import { Markdown } from '@renderer/components/message/markdown/MarkdownCore'

/** Loaded with the first note, since it brings formulas along. */
export default function MarkdownPreview({ text }: { text: string }) {
  return <Markdown id="provider-notes">{text}</Markdown>
}
