import { GripVerticalIcon, MessageSquareIcon } from 'lucide-react'
import { useState } from 'react'

import { type ItemRenderState, ReorderableList } from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

interface Entry {
  id: string
  name: string
}

const entries: Entry[] = ['Chat', 'Agents', 'Notes', 'Knowledge'].map((name) => ({ id: name, name }))

function Row({ entry, state }: { entry: Entry; state: ItemRenderState }) {
  const { overlay, dragHandleProps: handle } = state
  return (
    <div
      className={`flex h-9 items-center gap-2 rounded-lg border bg-card px-2.5 text-sm ${overlay ? 'shadow-lg' : ''}`}
    >
      {handle ? (
        <button
          type="button"
          ref={handle.ref}
          aria-label={`Move ${entry.name}`}
          {...handle.attributes}
          {...handle.listeners}
          className="-ml-1 cursor-grab rounded-sm p-0.5 text-icon"
        >
          <GripVerticalIcon size={14} aria-hidden />
        </button>
      ) : (
        <MessageSquareIcon size={16} aria-hidden className="text-icon" />
      )}
      {entry.name}
    </div>
  )
}

function Examples() {
  const [items, setItems] = useState(entries)
  const shared = {
    items,
    getId: (entry: Entry) => entry.id,
    onReorder: setItems,
    renderItem: (entry: Entry, _index: number, state: ItemRenderState) => <Row entry={entry} state={state} />,
  }
  return (
    <>
      <Example title="Whole items" className="items-start">
        <ReorderableList {...shared} gap={6} className="w-56" />
      </Example>
      <Example title="By a handle, side by side">
        <ReorderableList {...shared} dragHandle direction="horizontal" gap={6} />
      </Example>
    </>
  )
}

export default { title: 'Lists to put in order', group: 'Layout', Examples } satisfies GallerySection
