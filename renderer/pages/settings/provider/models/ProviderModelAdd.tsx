import type { Provider } from '@shared/data/provider'
import { PlusIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'

import { AddModelDrawer } from './AddModelDrawer'

export function ProviderModelAdd({ provider, disabled }: { provider: Provider; disabled: boolean }) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <Button
        variant="outline"
        size="icon-sm"
        className="size-8"
        aria-label={t('settings.models.add.add_model')}
        title={t('settings.models.add.add_model')}
        disabled={disabled}
        onClick={() => setIsOpen(true)}
      >
        <PlusIcon aria-hidden />
      </Button>
      {isOpen && <AddModelDrawer provider={provider} onClose={() => setIsOpen(false)} />}
    </>
  )
}
