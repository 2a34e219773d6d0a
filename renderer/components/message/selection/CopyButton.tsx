import { CheckIcon, CopyIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Button, cn, useTemporaryValue } from '@renderer/components/kit'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

export interface CopyButtonActions {
  copyText?: (text: string, options?: { successMessage?: string }) => unknown
  notifyError?: (text: string) => void
}

interface CopyButtonProps {
  content: string
  actions?: CopyButtonActions
  className?: string
}

/** Copies what stands in the box around it, and shows when the pointer is there. */
export function CopyButton({ content, actions, className }: CopyButtonProps) {
  const { t } = useTranslation()
  const offered = useOptionalMessageListActions()
  const copyText = actions?.copyText ?? offered?.copyText
  const notifyError = actions?.notifyError ?? offered?.notifyError
  const [isCopied, setIsCopied] = useTemporaryValue(false)
  if (!copyText) return null
  const copy = async () => {
    if (!content) return
    try {
      await copyText(content, { successMessage: t('common.copied') })
      setIsCopied(true)
    } catch {
      notifyError?.(t('message.copy.failed'))
    }
  }
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      data-ui="chat.copy-button"
      aria-label={t('common.copy')}
      className={cn(
        'absolute opacity-0 transition-opacity duration-300 group-hover:opacity-100 focus-visible:opacity-100',
        className,
      )}
      onClick={() => void copy()}
    >
      {isCopied ? <CheckIcon aria-hidden className="text-success" /> : <CopyIcon aria-hidden />}
    </Button>
  )
}
