import type { CommandId } from '@shared/command'
import type { Model, UniqueModelId } from '@shared/data/model'
import { isReachable, type Provider } from '@shared/data/provider'
import { type ComponentProps, type ReactElement, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler } from '@renderer/command'
import { isChatModel, useModels } from '@renderer/hooks/models'
import { usePins } from '@renderer/hooks/pins'
import { getProviderDisplayName, useProviders } from '@renderer/hooks/providers'
import { usePreference } from '@renderer/hooks/usePreference'
import { useLatest } from '@renderer/hooks/useLatest'
import { loggerService } from '@renderer/services/LoggerService'
import { openRoute } from '@renderer/services/openRoute'

import { collectCandidates, sortProvidersByPriority } from './modelItems'
import { LogoPicture } from './ModelLogo'
import { ModelPanel } from './ModelPanel'
import { TagPicture } from './modelTags'
import { getMalformedSelectionWarning, normalizeSelectedIdsFromValue } from './selection'
import { SelectorShell } from './SelectorShell'

const logger = loggerService.withContext('ModelSelector')

type Chosen = Pick<Model, 'id'>

type Choice<Value, Answer> =
  | {
      multiple?: false
      value?: Value | null
      noneOptionLabel?: undefined
      onSelect: (chosen: Answer) => void
    }
  | {
      multiple?: false
      value?: Value | null
      /** Offers to choose nothing. */
      noneOptionLabel: string
      onSelect: (chosen: Answer | undefined) => void
    }
  | {
      /** Hands over all that are chosen, after every change. */
      multiple: true
      value?: readonly Value[]
      noneOptionLabel?: undefined
      onSelect: (chosen: Answer[]) => void
    }

type ModelSelectorProps = (
  | ({ selectionType?: 'model' } & Choice<Chosen, Model>)
  | ({ selectionType: 'id' } & Choice<UniqueModelId | '', UniqueModelId>)
) & {
  /** Opens the list. */
  trigger: ReactElement<{ 'data-ui'?: string }>
  /** Only these are listed. Keep its identity. */
  filter?: (model: Model) => boolean
  onOpenChange?: (isOpen: boolean) => void
  /** Opens the list, too. */
  shortcut?: CommandId
  showTagFilter?: boolean
  prioritizedProviderIds?: readonly string[]
  /** The user goes to the settings of a provider. */
  onSettingsNavigate?: () => void
} & Pick<ComponentProps<typeof SelectorShell>, 'side' | 'align' | 'mountStrategy'>

/** The one way to choose a model, everywhere. */
export function ModelSelector({
  selectionType = 'model',
  multiple = false,
  value,
  onSelect,
  noneOptionLabel,
  trigger,
  filter,
  onOpenChange,
  shortcut,
  showTagFilter = false,
  prioritizedProviderIds,
  onSettingsNavigate,
  ...placement
}: ModelSelectorProps) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  const [isNear, setIsNear] = useState(false)
  const [panel, setPanel] = useState<HTMLElement | null>(null)
  const pins = usePins('model', { enabled: isOpen || isNear })
  const [, setOnboarding] = usePreference('app.onboarding.provider_setup.status')
  const { candidates, isLoading, isUnconnected } = useCandidates(
    isOpen || isNear,
    filter,
    prioritizedProviderIds,
  )
  const selectedIds = useSelectedIds({ multiple, selectionType, value })

  const approach = () => {
    setIsNear(true)
    for (const picture of [LogoPicture, TagPicture]) picture.prepare()
  }
  const changeOpen = (next: boolean) => {
    if (next === isOpen) return
    setIsNear(next)
    setIsOpen(next)
    onOpenChange?.(next)
  }
  const answer = (ids: readonly UniqueModelId[]) => {
    const byId = new Map(candidates.map(({ model }) => [model.id, model]))
    const answers = selectionType === 'id' ? ids : ids.flatMap((id) => byId.get(id) ?? [])
    // The union of all props keeps value and answer together; taken apart, they no longer know of each other.
    ;(onSelect as (chosen: unknown) => void)(multiple ? answers : answers[0])
  }
  const goToSettings = (provider?: Provider) => {
    changeOpen(false)
    onSettingsNavigate?.()
    openRoute('/settings/provider', provider ? { id: provider.id } : {})
    // Who has left it out at the first start is led through it now, in front of the settings.
    if (isUnconnected) void setOnboarding('pending')
  }

  return (
    <>
      {shortcut && <OpeningCommand command={shortcut} onRun={() => changeOpen(true)} />}
      <SelectorShell
        {...placement}
        open={isOpen}
        onOpenChange={changeOpen}
        trigger={trigger}
        onApproach={approach}
        label={t('common.model')}
        panelRef={setPanel}
        className="w-100 max-w-(--radix-popover-content-available-width)"
      >
        <ModelPanel
          isOpen={isOpen}
          isLoading={isLoading}
          isUnconnected={isUnconnected}
          candidates={candidates}
          pins={pins}
          selectedIds={selectedIds}
          multiple={multiple}
          noneOptionLabel={noneOptionLabel}
          showTagFilter={showTagFilter}
          portalContainer={panel}
          onClose={() => changeOpen(false)}
          onSelect={answer}
          onSettings={goToSettings}
        />
      </SelectorShell>
    </>
  )
}

function OpeningCommand({ command, onRun }: { command: CommandId; onRun: () => void }) {
  useCommandHandler(command, onRun)
  return null
}

/** What can be chosen: the models of all services that are switched on and set up. */
function useCandidates(
  isWanted: boolean,
  filter: ((model: Model) => boolean) | undefined,
  priorityIds: readonly string[] | undefined,
) {
  const { models, isLoading: areModelsLoading } = useModels({ enabled: true }, { fetchEnabled: isWanted })
  const { providers, isLoading: areProvidersLoading } = useProviders({ enabled: true }, { enabled: isWanted })
  const found = useMemo(() => {
    const connected = providers.filter(isReachable)
    const collect = (isListed: (model: Model) => boolean) =>
      collectCandidates(
        models.filter((model) => !model.isHidden && isListed(model)),
        sortProvidersByPriority(connected, priorityIds),
        getProviderDisplayName,
      )
    const candidates = collect(filter ?? (() => true))
    return { candidates, isUnconnected: candidates.length === 0 && collect(isChatModel).length === 0 }
  }, [models, providers, filter, priorityIds])
  return { ...found, isLoading: areModelsLoading || areProvidersLoading }
}

function useSelectedIds({
  multiple,
  selectionType,
  value,
}: Parameters<typeof normalizeSelectedIdsFromValue>[0]): UniqueModelId[] {
  const input = { multiple, selectionType, value }
  const warning = getMalformedSelectionWarning(input)
  const message = warning?.message
  const latest = useLatest(warning)
  useEffect(() => {
    if (message) logger.warn(message, latest.current?.context)
  }, [message, latest])
  const ids = normalizeSelectedIdsFromValue(input)
  const key = ids.join('\n')
  // oxlint-disable-next-line react-hooks/exhaustive-deps -- the same ids stay the same list.
  return useMemo(() => ids, [key])
}
