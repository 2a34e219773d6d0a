import type { Provider } from '@shared/data/provider'
import { ArrowDownIcon, RefreshCwIcon } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'

import { ModelListSyncDrawer } from './ModelListSyncDrawer'
import { useProviderModelPullReconcile } from './useProviderModelPullReconcile'

interface ProviderModelPullReconcileProps {
  provider: Provider
  disabled: boolean
  guideVersion?: number
  opensAtOnce?: boolean
}

const GUIDE_MS = 1200

/** Opens the list of what the service offers. */
export function ProviderModelPullReconcile({
  provider,
  disabled,
  guideVersion = 0,
  opensAtOnce = false,
}: ProviderModelPullReconcileProps) {
  const { t } = useTranslation()
  const pull = useProviderModelPullReconcile(provider)
  const [isGuided, setIsGuided] = useState(false)
  const [seenVersion, setSeenVersion] = useState(guideVersion)
  if (seenVersion !== guideVersion) {
    setSeenVersion(guideVersion)
    if (guideVersion > 0) setIsGuided(true)
  }
  const open = useEffectEvent(() => pull.openPullReconcile())
  const hasOpened = useRef(false)
  useEffect(() => {
    // Not again when the tab is shown again.
    if (opensAtOnce && !hasOpened.current) open()
    hasOpened.current = true
  }, [opensAtOnce])
  useEffect(() => {
    if (!isGuided) return
    const timer = setTimeout(setIsGuided, GUIDE_MS, false)
    return () => clearTimeout(timer)
  }, [isGuided, guideVersion])

  return (
    <span className="relative">
      {isGuided && (
        <ArrowDownIcon
          data-ui="settings.provider-model-pull-reconcile.model-pull-guide-arrow"
          aria-hidden
          size={20}
          className="absolute -top-6 left-1/2 -translate-x-1/2 animate-bounce text-primary"
        />
      )}
      <Button
        variant="outline"
        size="sm"
        disabled={disabled || pull.isBusy}
        loading={pull.isBusy}
        onClick={() => {
          setIsGuided(false)
          pull.openPullReconcile()
        }}
      >
        {!pull.isBusy && <RefreshCwIcon size={14} aria-hidden />}
        {t('settings.models.toolbar.pull_short')}
      </Button>
      {pull.pullReconcileDrawerOpen && <ModelListSyncDrawer provider={provider} pull={pull} />}
    </span>
  )
}
