import { CircleAlertIcon, CircleXIcon, InfoIcon, type LucideIcon, TriangleAlertIcon } from 'lucide-react'
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '../button/Button'
import { cn } from '../classes'
import { Dialog, DialogContent, DialogFooter } from '../dialog/Dialog'
import { layers } from '../layers'
import { PopupMessage } from './PopupMessage'
import { type ConfirmEntry, type ConfirmType, popupService } from './PopupService'

const glyphs: Record<ConfirmType, { Glyph: LucideIcon; className: string }> = {
  confirm: { Glyph: CircleAlertIcon, className: 'text-warning' },
  warning: { Glyph: TriangleAlertIcon, className: 'text-warning' },
  error: { Glyph: CircleXIcon, className: 'text-destructive' },
  info: { Glyph: InfoIcon, className: 'text-info' },
}

const useNothing = () => false

export function ConfirmPopupItem({ entry }: { entry: ConfirmEntry }) {
  const { t } = useTranslation()
  const { confirmType, instanceId, open, props } = entry
  const { okButtonProps, cancelButtonProps, width, useIsWaiting = useNothing } = props
  const isWaiting = useIsWaiting()
  const okButton = useRef<HTMLButtonElement>(null)
  const answer = (result: boolean) => popupService.settle(instanceId, result)

  const showOk = okButtonProps?.style?.display !== 'none'
  const showCancel =
    confirmType === 'confirm' && props.okCancel !== false && cancelButtonProps?.style?.display !== 'none'
  const isDelete = confirmType === 'confirm' && okButtonProps?.danger
  const { Glyph, className: glyphClassName } = glyphs[confirmType]
  const icon =
    props.icon === undefined ? <Glyph size={20} aria-hidden className={glyphClassName} /> : props.icon
  const size = width === undefined ? undefined : { width, maxWidth: 'calc(100vw - 2rem)' }

  return (
    <Dialog open={open} onOpenChange={(next) => next || answer(false)}>
      <DialogContent
        data-confirm-popup="true"
        motion="fade-scale"
        layer={layers.popup}
        showCloseButton={props.closable === true}
        closeOnOverlayClick={props.maskClosable !== false}
        className={cn('confirm-popup', props.className)}
        style={props.style || size ? { ...props.style, ...size } : undefined}
        onOpenAutoFocus={(event) => {
          // Focuses the OK button, so that Enter confirms, unless that destroys something or nobody asked for the
          // popup.
          const isDeliberate = okButtonProps?.danger || props.isUnasked
          if (!okButton.current || okButton.current.disabled || isDeliberate) return
          event.preventDefault()
          okButton.current.focus()
        }}
      >
        <PopupMessage
          icon={icon}
          title={props.title}
          content={props.content}
          // The padding leaves room for focus rings.
          contentClassName="-mx-1 max-h-[60dvh] overflow-y-auto p-1"
        />
        {(showOk || showCancel) && (
          <DialogFooter>
            {showCancel && (
              <Button
                type="button"
                variant="outline"
                disabled={cancelButtonProps?.disabled}
                className={cancelButtonProps?.className}
                style={cancelButtonProps?.style}
                onClick={() => answer(false)}
              >
                {props.cancelText ?? t('common.cancel')}
              </Button>
            )}
            {showOk && (
              <Button
                ref={okButton}
                type="button"
                variant={okButtonProps?.danger ? 'destructive' : 'default'}
                disabled={okButtonProps?.disabled || isWaiting}
                className={okButtonProps?.className}
                style={okButtonProps?.style}
                onClick={() => answer(true)}
              >
                {props.okText ?? t(isDelete ? 'common.delete' : 'common.confirm')}
              </Button>
            )}
          </DialogFooter>
        )}
      </DialogContent>
    </Dialog>
  )
}
