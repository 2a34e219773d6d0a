import { SearchXIcon } from 'lucide-react'

import { CollapsibleSearchBar, CopyButton, EmptyState, MarqueeText } from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

function Examples() {
  return (
    <>
      <Example title="Nothing to show" className="grid grid-cols-2 items-stretch *:rounded-xl *:border">
        <EmptyState
          title="No notes yet"
          description="Write one, or bring in a folder of Markdown files."
          actionLabel="New note"
          onAction={() => undefined}
          secondaryLabel="Import"
          onSecondary={() => undefined}
        />
        <EmptyState
          illustration="book"
          title="This base is empty"
          description="Add files, pages or texts to ask about."
        />
        <EmptyState compact icon={SearchXIcon} title="Nothing found" description="Try fewer words." />
        <EmptyState compact title="No assistants" actionLabel="Add one" onAction={() => undefined} />
      </Example>
      <Example title="Text that is too long">
        <div className="w-56 rounded-lg border px-3 py-2 text-sm">
          <MarqueeText>The quick brown fox jumps over the lazy dog and then over the river</MarqueeText>
        </div>
        <div className="w-56 rounded-lg border px-3 py-2 text-sm">
          <MarqueeText>Short enough</MarqueeText>
        </div>
      </Example>
      <Example title="Search that folds away">
        <CollapsibleSearchBar onSearch={() => undefined} tooltip="Search servers" />
      </Example>
      <Example title="Copy">
        <CopyButton textToCopy="sk-1234" />
        <CopyButton textToCopy="sk-1234" tooltip="Copy the key" successFeedback="icon" size={16} />
        <CopyButton textToCopy="sk-1234" label="Copy" />
      </Example>
    </>
  )
}

export default { title: 'Empty states and texts', group: 'Content', Examples } satisfies GallerySection
