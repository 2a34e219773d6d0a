import type { Provider } from '@shared/data/provider'
import type { TFunction } from 'i18next'
import { ArrowLeftIcon } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, Scrollbar } from '@renderer/components/kit'
import { getProviderDisplayName } from '@renderer/hooks/providers'

import { ModelChoice } from './ModelChoice'
import { ServiceChoice } from './ServiceChoice'
import { ServiceForm } from './ServiceForm'
import { canConnect } from './services'
import type { Connection } from './useConnection'

type Step =
  | { name: 'service' }
  /** Without a provider the user names one. */
  | { name: 'key'; provider?: Provider }
  | { name: 'models'; connection: Connection }

interface SetupPageProps {
  /** Whose key is asked for at once. */
  provider?: Provider
  /** Models are in use. */
  onDone: () => void
  /** Without a service, for now. */
  onSkip: () => void
  /** What is done there instead: a backup restored, a service connected that needs more than a key. */
  onOpenSettings: (path: string) => void
}

/** Connects one model service, a question at a time: which one, its key, its models. */
export function SetupPage({ provider, onDone, onSkip, onOpenSettings }: SetupPageProps) {
  const { t } = useTranslation()
  const [step, setStep] = useState<Step>(provider ? { name: 'key', provider } : { name: 'service' })
  const goBack =
    step.name === 'service'
      ? undefined
      : () =>
          setStep(
            step.name === 'models'
              ? { name: 'key', provider: step.connection.provider }
              : { name: 'service' },
          )

  const choose = (chosen?: Provider) => {
    if (!chosen || canConnect(chosen)) setStep({ name: 'key', provider: chosen })
    else onOpenSettings(`/settings/provider?id=${encodeURIComponent(chosen.id)}`)
  }

  const leave = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    // One press too many after an abandoned word of an input method must not drop what is written.
    if ((event.target as HTMLInputElement).value) return
    goBack?.()
  }

  const title = getTitle(step, t)
  return (
    // It takes the focus from a press beside its fields, so that Escape is heard then, too.
    <div
      data-ui="setup.page"
      tabIndex={-1}
      className="flex h-full flex-col bg-background outline-none"
      onKeyDown={leave}
    >
      {/* The focus leads past the heading of the next step, to its field. */}
      <p role="status" className="sr-only">
        {title}
      </p>
      <div className="flex h-12 shrink-0 items-center px-3">
        {goBack && (
          <Button variant="ghost" size="sm" onClick={goBack}>
            <ArrowLeftIcon aria-hidden />
            {t('common.back')}
          </Button>
        )}
      </div>
      <Scrollbar className="min-h-0 flex-1 px-6">
        <div className="mx-auto flex min-h-full w-full max-w-xl flex-col pt-[6vh] pb-8">
          {step.name === 'service' && (
            <>
              <ServiceChoice title={title} onChoose={choose} />
              <div className="mt-6 -ml-3 flex">
                <Button variant="ghost" size="sm" onClick={() => onOpenSettings('/settings/data')}>
                  {t('setup.restore')}
                </Button>
                <Button variant="ghost" size="sm" onClick={onSkip}>
                  {t('setup.skip')}
                </Button>
              </div>
            </>
          )}
          {step.name === 'key' && (
            <ServiceForm
              title={title}
              provider={step.provider}
              onConnect={(connection) => setStep({ name: 'models', connection })}
            />
          )}
          {step.name === 'models' && (
            <ModelChoice title={title} connection={step.connection} onDone={onDone} />
          )}
        </div>
      </Scrollbar>
    </div>
  )
}

function getTitle(step: Step, t: TFunction): string {
  if (step.name !== 'key') return t(`setup.${step.name}.title`)
  const { provider } = step
  return provider
    ? t('setup.key.title', { name: getProviderDisplayName(provider) })
    : t('setup.service.other')
}
