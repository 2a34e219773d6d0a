import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '../classes'
import { DialogDescription, DialogHeader, DialogTitle } from '../dialog/Dialog'
import { UiDataSlot } from '../uiProps'

interface PopupMessageProps {
  icon?: ReactNode
  title?: ReactNode
  content?: ReactNode
  contentClassName?: string
}

/** Icon, title and text of a popup, above its buttons. */
export function PopupMessage({ icon, title, content, contentClassName }: PopupMessageProps) {
  const { t } = useTranslation()
  return (
    <DialogHeader className="flex-row gap-3 text-left">
      {icon && <span className="flex h-6 shrink-0 items-center">{icon}</span>}
      <div className="flex min-w-0 flex-1 flex-col">
        <DialogTitle className={cn('text-base leading-6', !title && 'sr-only')}>
          {title || t('common.confirm')}
        </DialogTitle>
        {content && (
          <DialogDescription asChild>
            <UiDataSlot>
              <div className={cn('wrap-anywhere whitespace-pre-line', title && 'mt-1', contentClassName)}>
                {content}
              </div>
            </UiDataSlot>
          </DialogDescription>
        )}
      </div>
    </DialogHeader>
  )
}
