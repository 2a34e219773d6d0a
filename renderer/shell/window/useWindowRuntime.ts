import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler } from '@renderer/command'
import { isWin, toast } from '@renderer/components/kit'
import { useTopicAutoRenameSync } from '@renderer/hooks/topics'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { cacheService } from '@renderer/services/cache/CacheService'
import { setInlineFilePathHomePath } from '@renderer/services/files/inlineFilePath'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { useCustomCss } from '../theme/useCustomCss'
import { useLanguageSync } from './useLanguageSync'
import { useMainProcessCommands } from './useMainProcessCommands'

const logger = loggerService.withContext('WindowRuntime')

/** What works beside the pages of every window. */
export function useWindowRuntime(): void {
  useLanguageSync()
  useCustomCss()
  useMainProcessCommands()
  useFullScreen()
  useTopicAutoRenameSync()
  useEffect(() => {
    ipcApi.request('app.get_info').then(
      ({ resourcesPath, homePath }) => {
        cacheService.set('app.path.resources', resourcesPath)
        setInlineFilePathHomePath(homePath)
      },
      (error: unknown) => logger.error('Failed to snapshot app paths', error),
    )
  }, [])
}

function useFullScreen(): void {
  const { t } = useTranslation()
  const [isFullScreen, setIsFullScreen] = useState(() => matchMedia('(display-mode: fullscreen)').matches)
  useIpcOn('window.fullscreen_changed', (isOn) => {
    setIsFullScreen(isOn)
    // Elsewhere the system says how to leave it.
    if (isOn && isWin) toast.info({ title: t('common.fullscreen'), timeout: 3000 })
  })
  useCommandHandler('app.fullscreen.exit', () => ipcApi.request('window.set_full_screen', false), {
    enabled: isFullScreen,
  })
}
