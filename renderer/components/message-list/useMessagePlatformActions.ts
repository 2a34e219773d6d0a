import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'

import { toast } from '../kit'
import type { MessageListActions } from './types'

/** What messages can do on every page: copy, open links, tell the user something. */
export function useMessagePlatformActions() {
  const { t } = useTranslation()
  return useMemo(() => {
    const telling =
      <Args extends unknown[]>(action: (...args: Args) => Promise<unknown>) =>
      async (...args: Args): Promise<void> => {
        try {
          await action(...args)
        } catch (error) {
          void toast.error(formatErrorMessageWithPrefix(error, t('chat.message.actions.failed')))
        }
      }
    return {
      copyText: telling(async (text: string, { successMessage }: { successMessage?: string } = {}) => {
        await navigator.clipboard.writeText(text)
        void toast.success(successMessage ?? t('message.copy.success'))
      }),
      openExternalUrl: telling((url: string) => ipcApi.request('system.shell.open_website', url)),
      notifyInfo: (text: string) => void toast.info(text),
      notifySuccess: (text: string) => void toast.success(text),
      notifyWarning: (text: string) => void toast.warning(text),
      notifyError: (text: string) => void toast.error(text),
    } satisfies MessageListActions
  }, [t])
}
