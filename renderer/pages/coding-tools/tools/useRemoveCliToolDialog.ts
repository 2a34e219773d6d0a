import type { CodeCli } from '@shared/data/preference'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import type { ConfirmDialogProps } from '@renderer/components/kit'

interface RemovalOptions {
  toolName: string
  /** Tells how it went by itself. */
  remove: (cliTool: CodeCli) => Promise<unknown>
}

export function useRemoveCliToolDialog({ toolName, remove }: RemovalOptions) {
  const { t } = useTranslation()
  const [waiting, setWaiting] = useState<CodeCli | null>(null)
  const [isRemoving, setIsRemoving] = useState(false)
  const removeDialogProps: ConfirmDialogProps = {
    open: waiting !== null,
    onOpenChange: (isOpen) => isOpen || setWaiting(null),
    title: t('settings.dependencies.uninstallConfirmTitle'),
    description: t('settings.dependencies.uninstallConfirmMessage', { name: toolName }),
    destructive: true,
    confirmLoading: isRemoving,
    onConfirm: async () => {
      if (!waiting) return
      setIsRemoving(true)
      try {
        await remove(waiting)
      } finally {
        setIsRemoving(false)
      }
    },
  }
  return { removeDialogProps, requestRemove: setWaiting }
}
