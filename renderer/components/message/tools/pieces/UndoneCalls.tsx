import { useTranslation } from 'react-i18next'

import { hasFailed, isGivenUp, type ToolResponse } from '../toolResponse'
import { ToolStatusIndicator } from './ToolStatusIndicator'

/** Beside a closed line that stands for calls: that some have failed, or were given up. Nobody should have to open it for that. */
export function UndoneCalls({ calls }: { calls: readonly ToolResponse[] }) {
  const { t } = useTranslation()
  const failed = calls.filter(hasFailed).length
  const status = failed > 0 ? 'error' : calls.find((call) => isGivenUp(call.status))?.status
  // One of many may have been mended by the next.
  const text = failed > 0 && calls.length > 1 ? t('message.tools.failed_some', { failed }) : undefined
  return status && <ToolStatusIndicator status={status} text={text} />
}
