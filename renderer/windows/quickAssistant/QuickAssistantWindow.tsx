import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ipcApi } from '@renderer/services/ipcApi'
import { FreshContent } from '@renderer/shell/window/FreshContent'
import { useWindowInitData } from '@renderer/shell/window/useWindowInitData'
import { useWindowTitle } from '@renderer/shell/window/useWindowTitle'

import { QuickAssistant } from './QuickAssistant'

/**
 * What outlives the hiding of the window: whether it stays on the screen, and how often it was shown since. The content
 * that begins anew may come too late to hear of that itself.
 */
export function QuickAssistantWindow() {
  const { t } = useTranslation()
  const [isPinned, setIsPinned] = useState(false)
  const [showings, setShowings] = useState(0)
  useIpcOn('window.hidden', () => setShowings(0))
  useIpcOn('quick_assistant.shown', () => setShowings((count) => count + 1))
  useWindowTitle(t('settings.menu.quick_assistant'))
  // There is none; the question tells that this page listens.
  useWindowInitData()
  const pin = (next: boolean) => {
    setIsPinned(next)
    void ipcApi.request('quick_assistant.set_pinned', next)
  }
  return (
    <FreshContent>
      <QuickAssistant showings={showings} isPinned={isPinned} onPin={pin} />
    </FreshContent>
  )
}
