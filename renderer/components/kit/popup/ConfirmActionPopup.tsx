import { CircleAlertIcon } from 'lucide-react'
import { type ReactElement, type ReactNode, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '../button/Button'
import { Dialog, DialogContent, DialogFooter } from '../dialog/Dialog'
import { tellFailure } from '../tellFailure'
import { layers } from '../layers'
import { createPopup } from './popup'
import { PopupMessage } from './PopupMessage'
import type { PopupComponentProps } from './PopupService'

interface ConfirmActionProps extends PopupComponentProps<boolean> {
  title?: ReactNode
  content?: ReactNode
  okText?: ReactNode
  cancelText?: ReactNode
  /** The action destroys something. */
  danger?: boolean
  /** null shows none; absent shows a warning. */
  icon?: ReactElement | null
  action: () => Promise<unknown>
}

function ConfirmActionDialog({
  open,
  resolve,
  title,
  content,
  okText,
  cancelText,
  danger = false,
  icon = <CircleAlertIcon size={20} aria-hidden className="text-warning" />,
  action,
}: ConfirmActionProps) {
  const { t } = useTranslation()
  const [isRunning, setIsRunning] = useState(false)
  // A ref and not state, because a second click can come before the next render.
  const hasStarted = useRef(false)

  const run = async () => {
    if (hasStarted.current) return
    hasStarted.current = true
    setIsRunning(true)
    try {
      await action()
      resolve(true)
    } catch (error) {
      await tellFailure(error)
      hasStarted.current = false
      setIsRunning(false)
    }
  }

  return (
    <Dialog open={open} onOpenChange={(next) => !next && !isRunning && resolve(false)}>
      <DialogContent
        data-ui="ui.confirm-action-popup"
        motion="fade-scale"
        layer={layers.popup}
        showCloseButton={false}
        closeOnOverlayClick={!isRunning}
      >
        <PopupMessage icon={icon} title={title} content={content} />
        <DialogFooter>
          <Button type="button" variant="outline" disabled={isRunning} onClick={() => resolve(false)}>
            {cancelText ?? t('common.cancel')}
          </Button>
          <Button
            type="button"
            variant={danger ? 'destructive' : 'default'}
            loading={isRunning}
            onClick={run}
          >
            {okText ?? t(danger ? 'common.delete' : 'common.confirm')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Asks for confirmation, then runs an action. Resolves to true once it has succeeded; after a failure, which is shown,
 * the user can try again.
 */
export const ConfirmActionPopup = createPopup(ConfirmActionDialog, { dismissResult: false })
