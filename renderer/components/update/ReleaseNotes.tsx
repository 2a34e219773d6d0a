import { Badge } from '@renderer/components/kit'
import {
  CHAT_MARKDOWN_COMPONENTS,
  type MarkdownComponents,
} from '@renderer/components/message/markdown/elements'
import { Markdown } from '@renderer/components/message/markdown/MarkdownCore'

/** What is new. The notes name the kind of a change first, as in "- [New] …", and it becomes a label. */
export function ReleaseNotes({ content, className }: { content: string; className?: string }) {
  return (
    <div data-ui="ui.release-notes" className={className}>
      <Markdown id="release-notes" components={COMPONENTS}>
        {formatReleaseNoteCategories(content)}
      </Markdown>
    </div>
  )
}

/** Marks an inline code that is to be a label. */
const RELEASE_NOTE_CATEGORY_PREFIX = 'release-note-category:'
const RELEASE_NOTE_CATEGORY_PATTERN = /^([^\S\n]*[-*+][^\S\n]+)\[([^\]`\n]{1,32})\](?=\s)/gm

const formatReleaseNoteCategories = (notes: string): string =>
  notes.replace(
    RELEASE_NOTE_CATEGORY_PATTERN,
    (_, marker: string, category: string) => `${marker}\`${RELEASE_NOTE_CATEGORY_PREFIX}${category.trim()}\``,
  )

const ReleaseNoteInlineCode: NonNullable<MarkdownComponents['code']> = ({ node: _node, ...rest }) => {
  const { children } = rest
  const isCategory = typeof children === 'string' && children.startsWith(RELEASE_NOTE_CATEGORY_PREFIX)
  if (!isCategory) return <code {...rest} data-ui="ui.release-note-inline-code" className="inline-code" />
  return (
    <Badge variant="outline" data-ui="ui.release-note-inline-code">
      {children.slice(RELEASE_NOTE_CATEGORY_PREFIX.length)}
    </Badge>
  )
}

const COMPONENTS: MarkdownComponents = { ...CHAT_MARKDOWN_COMPONENTS, code: ReleaseNoteInlineCode }
