import { useState } from 'react'

import {
  type PanelSizes,
  ResizableHandle,
  ResizablePanel,
  ResizablePanelGroup,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

function Examples() {
  const [sizes, setSizes] = useState<PanelSizes>({ code: 40, preview: 60 })
  return (
    <Example
      title="Two panes that share their room"
      note="The handle takes the arrow keys, too."
      className="h-48 overflow-hidden rounded-xl border"
    >
      <ResizablePanelGroup onLayoutChange={setSizes}>
        <ResizablePanel id="code" defaultSize={40} minSize={25} className="p-3 text-sm">
          Code: {Math.round(sizes['code']!)} %
        </ResizablePanel>
        <ResizableHandle aria-label="Width of the code" />
        <ResizablePanel id="preview" defaultSize={60} minSize={25} className="p-3 text-sm">
          Preview: {Math.round(sizes['preview']!)} %
        </ResizablePanel>
      </ResizablePanelGroup>
    </Example>
  )
}

export default { title: 'Panes', group: 'Layout', Examples } satisfies GallerySection
