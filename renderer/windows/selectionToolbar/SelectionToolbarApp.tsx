import type { SelectionActionItem } from '@shared/data/preference'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useTimer } from '@renderer/components/kit'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { usePreference } from '@renderer/hooks/usePreference'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { useCustomCss } from '@renderer/shell/theme/useCustomCss'
import { useLanguageSync } from '@renderer/shell/window/useLanguageSync'
import { useWindowTitle } from '@renderer/shell/window/useWindowTitle'

import { copyWithoutFocus } from './copyWithoutFocus'
import { type CopyFeedback, SelectionToolbarView } from './SelectionToolbarView'
import { updateWindowSize } from './updateWindowSize'

const logger = loggerService.withContext('SelectionToolbar')

const SHOWN_MS = 1500
const LEAVING_MS = 300
const UNTOUCHED: CopyFeedback = { status: 'normal', animation: 'none' }

/** The window beside selected text. The main process knows the text and does the work. */
export function SelectionToolbarApp() {
  const { t, i18n } = useTranslation()
  const [actionItems] = usePreference('feature.selection.action_items')
  const [isCompact] = usePreference('feature.selection.compact')
  const [feedback, setFeedback] = useState(UNTOUCHED)
  const { setTimeoutTimer, clearTimeoutTimer } = useTimer()
  const bar = useRef<HTMLDivElement>(null)
  useLanguageSync()
  useWindowTitle(t('settings.menu.selection_assistant'))
  useCustomCss()

  const shown = actionItems.filter(({ enabled }) => enabled)
  // Icons and fonts come later than the bar itself.
  useEffect(() => {
    const observer = new ResizeObserver(() => updateWindowSize(bar.current))
    observer.observe(bar.current!)
    return () => observer.disconnect()
  }, [i18n.language])

  useIpcOn('selection.toolbar_visibility_change', (isVisible) => {
    if (isVisible) return
    clearTimeoutTimer('copy')
    setFeedback(UNTOUCHED)
  })

  const copy = async () => {
    const isCopied = copyWithoutFocus(await ipcApi.request('selection.get_text'))
    const status = isCopied ? 'success' : 'fail'
    setFeedback({ status, animation: 'enter' })
    setTimeoutTimer(
      'copy',
      () => {
        setFeedback({ status, animation: 'leave' })
        setTimeoutTimer('copy', () => setFeedback(UNTOUCHED), LEAVING_MS)
      },
      SHOWN_MS,
    )
  }

  const handleAction = ({ id, isBuiltIn }: SelectionActionItem) => {
    const work =
      isBuiltIn && id === 'copy' ? copy() : ipcApi.request('selection.process_action', { actionId: id })
    work.catch((error: unknown) => logger.error(`The action "${id}" failed`, error))
  }

  return (
    <SelectionToolbarView
      ref={bar}
      actionItems={shown}
      isCompact={isCompact}
      handleAction={handleAction}
      copyIconStatus={feedback.status}
      copyIconAnimation={feedback.animation}
    />
  )
}
