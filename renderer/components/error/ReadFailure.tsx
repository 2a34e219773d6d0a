import { useTranslation } from 'react-i18next'

import { Alert, Button } from '@renderer/components/kit'
import { formatErrorMessage } from '@renderer/services/errors'

interface ReadFailureProps {
  error: Error
  onRetry: () => Promise<unknown>
  className?: string
}

/** Stands where something stored could not be read, which must not look as if there were nothing. */
export function ReadFailure({ error, onRetry, className = 'flex-1 p-6' }: ReadFailureProps) {
  const { t } = useTranslation()
  return (
    <div className={className}>
      <Alert
        type="error"
        showIcon
        message={formatErrorMessage(error)}
        action={
          <Button size="sm" variant="outline" onClick={() => void onRetry()}>
            {t('common.retry')}
          </Button>
        }
      />
    </div>
  )
}
