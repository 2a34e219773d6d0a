import type { ReactNode } from 'react'

import { NarrowLayout } from '@renderer/components/kit'
import { useMessageRenderConfig } from '@renderer/components/message-list'

/** A bar above the messages, as wide as their column. Its parent has to be positioned. */
export function EditorPlacement({ children }: { children: ReactNode }) {
  const { narrowMode } = useMessageRenderConfig()
  return (
    <div data-ui="ui.editor-placement" className="absolute inset-x-0 top-0 z-999 flex">
      <NarrowLayout narrowMode={narrowMode}>{children}</NarrowLayout>
      <div className="w-[5px] shrink-0" />
    </div>
  )
}
