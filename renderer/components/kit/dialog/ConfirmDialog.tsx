import { type ReactNode, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { loggerService } from '@renderer/services/LoggerService'

import { Button } from '../button/Button'
import { UiDataSlot } from '../uiProps'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from './Dialog'

const logger = loggerService.withContext('ConfirmDialog')

export interface ConfirmDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  title?: ReactNode
  description?: ReactNode
  /** Further content between the description and the buttons. */
  content?: ReactNode
  confirmText?: ReactNode
  cancelText?: ReactNode
  /** The dialog closes once this has succeeded; a failure is the caller's to report. */
  onConfirm?: () => void | Promise<void>
  destructive?: boolean
  confirmLoading?: boolean
  contentClassName?: string
  overlayClassName?: string
}

export function ConfirmDialog({
  open,
  onOpenChange,
  title,
  description,
  content,
  confirmText,
  cancelText,
  onConfirm,
  destructive = false,
  confirmLoading = false,
  contentClassName,
  overlayClassName,
}: ConfirmDialogProps) {
  const { t } = useTranslation()
  const isConfirming = useRef(false)

  const confirm = async () => {
    // A double click must not delete or restore twice.
    if (isConfirming.current) return
    isConfirming.current = true
    try {
      await onConfirm?.()
      onOpenChange(false)
    } catch (error) {
      logger.warn('onConfirm failed, so the dialog stays open', error)
    } finally {
      isConfirming.current = false
    }
  }

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        motion="fade-scale"
        showCloseButton={false}
        className={contentClassName}
        overlayClassName={overlayClassName}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {description && <DialogDescription>{description}</DialogDescription>}
        </DialogHeader>
        {content}
        <DialogFooter>
          <DialogClose asChild>
            <UiDataSlot>
              <Button variant="outline">{cancelText ?? t('common.cancel')}</Button>
            </UiDataSlot>
          </DialogClose>
          <Button
            type="button"
            variant={destructive ? 'destructive' : 'default'}
            loading={confirmLoading}
            onClick={confirm}
          >
            {confirmText ?? t('common.confirm')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
