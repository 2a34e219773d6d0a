import { Settings2Icon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { usePreference } from '@renderer/hooks/usePreference'

import type { ComposerTool } from '../panel/items'
import { CustomizeToolbarPopup } from './CustomizeToolbarPopup'

interface PinnedTools {
  pinnedToolIds: readonly string[]
  /** All that can be offered, and at its end the way to choose what has a button. */
  tools: readonly ComposerTool[]
}

/** The tools that have a button beside the text, as the user has put them in order. */
export function usePinnedTools(
  preference: 'chat.input.pinned_tools.chat' | 'chat.input.pinned_tools.agent',
  tools: readonly ComposerTool[],
): PinnedTools {
  const { t } = useTranslation()
  const [pinnedToolIds] = usePreference(preference)
  return useMemo(() => {
    const customize: ComposerTool = {
      id: 'composer:customize-toolbar',
      label: t('chat.input.toolbar.customize'),
      icon: <Settings2Icon aria-hidden />,
      isFixedToBottom: true,
      run: ({ editor }) => void CustomizeToolbarPopup.show({ preference, tools }).then(editor.focus),
    }
    return { pinnedToolIds, tools: [...tools, customize] }
  }, [preference, pinnedToolIds, tools, t])
}
