import { useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { FreshContent } from '@renderer/shell/window/FreshContent'
import { useWindowInitData } from '@renderer/shell/window/useWindowInitData'

import { QuickAssistant } from './QuickAssistant'

/** What outlives the hiding of the window: whether it stays on the screen. */
export function QuickAssistantWindow() {
  const [isPinned, setIsPinned] = useState(false)
  // There is none; the question tells that this page listens.
  useWindowInitData()
  const pin = (next: boolean) => {
    setIsPinned(next)
    void ipcApi.request('quick_assistant.set_pinned', next)
  }
  return (
    <FreshContent>
      <QuickAssistant isPinned={isPinned} onPin={pin} />
    </FreshContent>
  )
}
