import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '../button/Button'
import { Alert } from '../status/Alert'

interface PanelButtonsProps {
  submitLabel?: ReactNode
  canSubmit?: boolean
  isBusy?: boolean
  /** Error message of a failed save, shown here because it would be out of view at the end of a long form. */
  failure?: ReactNode
  /** Submits this form, in place of `onSubmit`. */
  form?: string
  onSubmit?: () => unknown
  onCancel: () => void
}

/** The footer of a side panel whose content is stored with a button. */
export function PanelButtons({
  submitLabel,
  canSubmit = true,
  isBusy,
  failure,
  form,
  onSubmit,
  onCancel,
}: PanelButtonsProps) {
  const { t } = useTranslation()
  return (
    <div className="flex flex-col gap-3">
      {failure && <Alert type="error" showIcon message={failure} />}
      <div className="flex justify-end gap-2">
        <Button variant="outline" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button
          type={form ? 'submit' : 'button'}
          form={form}
          disabled={!canSubmit}
          loading={isBusy}
          onClick={onSubmit && (() => void onSubmit())}
        >
          {submitLabel ?? t('common.save')}
        </Button>
      </div>
    </div>
  )
}
