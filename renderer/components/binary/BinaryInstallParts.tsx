import { CheckIcon, CopyIcon, TriangleAlertIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  copyText,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Tooltip,
  useTemporaryValue,
} from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'

/** Stands below a tool while it is being installed. */
export function BinaryInstallingHint() {
  const { t } = useTranslation()
  return (
    <p data-ui="ui.binary-installing-hint" className="truncate text-xs text-muted-foreground">
      {t('settings.dependencies.installingHint')}
    </p>
  )
}

const FAILURES = {
  install: 'settings.dependencies.installError',
  remove: 'settings.dependencies.removeError',
} as const

interface FailureRowProps {
  error: string
  action: 'install' | 'remove'
  onShowError: () => void
}

export function BinaryInstallFailureRow({ error, action, onShowError }: FailureRowProps) {
  const { t } = useTranslation()
  return (
    <Tooltip content={error} fullWidthTrigger>
      <button
        type="button"
        data-ui="ui.binary-install-failure-row"
        className="flex w-full items-center gap-2 rounded-lg bg-destructive/10 px-3 py-2 text-left text-xs text-destructive"
        onClick={onShowError}
      >
        <TriangleAlertIcon size={14} aria-hidden className="shrink-0" />
        <span className="min-w-0 flex-1 truncate">
          {formatErrorMessageWithPrefix({ message: error.split(/\r?\n/, 1)[0] }, t(FAILURES[action]))}
        </span>
        <span className="shrink-0 underline underline-offset-2">
          {t('settings.dependencies.viewErrorDetails')}
        </span>
      </button>
    </Tooltip>
  )
}

export interface BinaryInstallError {
  name: string
  message: string
  action: 'install' | 'remove'
}

interface ErrorDialogProps {
  error: BinaryInstallError | null
  onOpenChange: (isOpen: boolean) => void
}

/** All that the installation had to say. */
export function BinaryInstallErrorDialog({ error, onOpenChange }: ErrorDialogProps) {
  const { t } = useTranslation()
  // The words stay while the dialog closes.
  const [shown, setShown] = useState<BinaryInstallError>({ name: '', message: '', action: 'install' })
  if (error && error !== shown) setShown(error)
  const isRemoval = shown.action === 'remove'
  return (
    <Dialog open={error !== null} onOpenChange={onOpenChange}>
      <DialogContent size="lg">
        <DialogHeader>
          <DialogTitle>{labelled(t(FAILURES[shown.action]), shown.name)}</DialogTitle>
          <DialogDescription>
            {t(
              isRemoval ? 'settings.dependencies.removeErrorHint' : 'settings.dependencies.installErrorHint',
            )}
          </DialogDescription>
        </DialogHeader>
        <pre className="max-h-72 overflow-y-auto rounded-lg bg-muted p-3 font-mono text-xs wrap-anywhere whitespace-pre-wrap select-text">
          {shown.message}
        </pre>
        <DialogFooter>
          <CopyMessage key={`${shown.action} ${shown.name} ${shown.message}`} message={shown.message} />
          <Button variant="emphasis" onClick={() => onOpenChange(false)}>
            {t('common.close')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

function CopyMessage({ message }: { message: string }) {
  const { t } = useTranslation()
  const [isCopied, setIsCopied] = useTemporaryValue(false)
  const copy = async () => {
    if (await copyText(message, { successMessage: null })) setIsCopied(true)
  }
  const Glyph = isCopied ? CheckIcon : CopyIcon
  return (
    <Button variant="outline" onClick={() => void copy()}>
      <Glyph aria-hidden />
      {t(isCopied ? 'common.copied' : 'common.copy')}
    </Button>
  )
}
