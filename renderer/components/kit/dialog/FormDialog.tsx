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
  /** Why it can't be done. */
  error?: ReactNode
  /** Stands beside the buttons. */
  note?: ReactNode
  submitLabel?: ReactNode
  /** null: there is no such button. */
  cancelLabel?: ReactNode
  canSubmit?: boolean
  /** Nothing is there to fill in first and nothing can be lost: Enter does it. */
  isReady?: boolean
  /** The work is under way. Until it ends the dialog stays, unless it goes on without it. */
  isBusy?: boolean
  canLeave?: boolean
  onSubmit: () => unknown
  onClose: () => unknown
  /** Where the button does more than closing; it then works as long as the work does. */
  onCancel?: () => unknown
}

/** Something to fill in or to agree to, with one button that does it. Buttons in it need `type="button"`. */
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
            event.stopPropagation() // There may be a form around the dialog, seen from React.
            if (!canSubmit || isBusy) return
            void onSubmit()
            // What is missing may be out of sight, and nothing would seem to happen.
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
