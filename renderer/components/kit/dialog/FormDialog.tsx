import type { ComponentProps, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '../button/Button'
import { FieldError } from '../field/Field'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './Dialog'

interface FormDialogProps extends Omit<ComponentProps<typeof DialogContent>, 'title' | 'onSubmit'> {
  'data-ui'?: string
  open?: boolean
  title: ReactNode
  description?: ReactNode
  /** Error message above the buttons. */
  error?: ReactNode
  /** Content beside the buttons. */
  note?: ReactNode
  submitLabel?: ReactNode
  /** null hides the cancel button. */
  cancelLabel?: ReactNode
  canSubmit?: boolean
  /** Focuses the submit button, so that Enter submits. Only for dialogs with nothing to fill in and nothing to lose. */
  isReady?: boolean
  /** The submitted work is running. Until it ends, the dialog can't be closed unless `canLeave` is set. */
  isBusy?: boolean
  canLeave?: boolean
  onSubmit: () => unknown
  onClose: () => unknown
  /** Replaces `onClose` for the cancel button, which then works also while the dialog is busy. */
  onCancel?: () => unknown
}

/** A dialog with a form and a submit button. Other buttons in it need `type="button"`. */
export function FormDialog({
  open = true,
  title,
  description,
  error,
  note,
  submitLabel,
  cancelLabel,
  canSubmit = true,
  isReady = false,
  isBusy = false,
  canLeave = !isBusy,
  onSubmit,
  onClose,
  onCancel,
  children,
  ...content
}: FormDialogProps) {
  const { t } = useTranslation()
  return (
    <Dialog open={open} onOpenChange={(next) => next || !canLeave || void onClose()}>
      <DialogContent
        closeOnOverlayClick={false}
        showCloseButton={canLeave}
        {...(!description && { 'aria-describedby': undefined })}
        {...content}
      >
        <form
          className="contents"
          data-ui={content['data-ui'] && `${content['data-ui']}.action.submit`}
          onSubmit={(event) => {
            event.preventDefault()
            event.stopPropagation() // React passes the event through the portal, to a form around the dialog.
            if (!canSubmit || isBusy) return
            void onSubmit()
            // Focuses the first invalid field, which may be scrolled out of view: otherwise nothing would seem to
            // happen.
            const form = event.currentTarget
            queueMicrotask(() => form.querySelector<HTMLElement>('[aria-invalid=true]')?.focus())
          }}
        >
          <DialogHeader>
            <DialogTitle>{title}</DialogTitle>
            {description && <DialogDescription>{description}</DialogDescription>}
          </DialogHeader>
          {children}
          {error && <FieldError>{error}</FieldError>}
          <DialogFooter className="items-center">
            {note}
            {cancelLabel !== null && (
              <Button
                type="button"
                variant="outline"
                disabled={!onCancel && !canLeave}
                onClick={() => (onCancel ?? onClose)()}
              >
                {cancelLabel ?? t(isBusy && canLeave ? 'common.close' : 'common.cancel')}
              </Button>
            )}
            <Button type="submit" autoFocus={isReady} disabled={!canSubmit} loading={isBusy}>
              {submitLabel ?? t('common.confirm')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
