import { isUniqueModelId, type Model, parseUniqueModelId } from '@shared/data/model'
import { getProviderLabelKey, type Provider } from '@shared/data/provider'
import { ArrowUpRightIcon, ChevronRightIcon, PencilIcon, Trash2Icon } from 'lucide-react'
import { type CSSProperties, memo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Badge,
  Button,
  cn,
  CustomTag,
  DotsLoader,
  IndicatorLight,
  NormalTooltip,
} from '@renderer/components/kit'
import { getModelDisplayTags, ModelTag } from '@renderer/components/model-picker'
import { ModelLogo } from '@renderer/components/model-picker/ModelLogo'
import { ModelTagPictures } from '@renderer/components/model-picker/modelTags'
import { formatDecimal, labelled } from '@renderer/i18n/formats'
import { healthCheckErrorToDisplayString } from '@renderer/services/errors'
import { openSettingsTab } from '@renderer/shell/navigation/openSettingsTab'

import type { ModelStatus } from './health/ModelListHealthProvider'

interface ModelGroupRowProps {
  group: string
  name: string
  count: number
  isOpen: boolean
  disabled: boolean
  onToggle: (group: string) => void
  onDelete: (group: string) => void
}

export const ModelGroupRow = memo(function ModelGroupRow(props: ModelGroupRowProps) {
  const { group, name, count, isOpen, disabled, onToggle, onDelete } = props
  const { t } = useTranslation()
  const [isNear, approach] = useIsNear()
  return (
    <div className="group flex h-9 items-center justify-between gap-2 pr-2 pl-1.5" {...approach}>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex h-7 min-w-0 items-center gap-1.5 rounded-md px-1 text-xs font-medium text-muted-foreground hover:text-foreground"
        onClick={() => onToggle(group)}
      >
        <ChevronRightIcon
          size={14}
          aria-hidden
          className={cn('transition-transform', isOpen && 'rotate-90')}
        />
        <span className="truncate">{name}</span>
        <span className="font-normal tabular-nums">{count}</span>
      </button>
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={labelled(t('common.delete'), name)}
        disabled={disabled}
        className={cn(isNear && shownWhenNear)}
        onClick={() => onDelete(group)}
      >
        {isNear && <Trash2Icon aria-hidden />}
      </Button>
    </div>
  )
})

interface ModelListRowProps {
  model: Model
  provider: Provider
  status: ModelStatus | undefined
  /** Another model has the same name. */
  showId: boolean
  isDefault: boolean
  disabled: boolean
  onEdit: (modelId: string) => void
  onDelete: (model: Model) => void
}

export const ModelListRow = memo(function ModelListRow(props: ModelListRowProps) {
  const { model, provider, status, showId, isDefault, disabled, onEdit, onDelete } = props
  const { t } = useTranslation()
  const [isNear, approach] = useIsNear()
  return (
    <div
      className={cn(
        'group relative flex h-11 items-center gap-3 rounded-lg pr-2 pl-4 hover:bg-accent/60',
        disabled && 'opacity-60',
      )}
      {...approach}
    >
      <ModelLogo model={model} />
      <div className="flex min-w-0 flex-1 items-center gap-2">
        {/* The whole row is its place to click, but for what stands above it. */}
        <button
          type="button"
          title={model.apiModelId}
          disabled={disabled}
          className="truncate text-start text-sm after:absolute after:inset-0 after:rounded-lg"
          onClick={() => onEdit(model.id)}
        >
          {model.name}
        </button>
        {showId && <span className="truncate text-xs text-muted-foreground">{model.apiModelId}</span>}
        {isDefault && <Badge variant="secondary">{t('settings.models.quick_assistant_default_tag')}</Badge>}
        <span className="relative flex">
          <FreeTrialModelTag modelId={model.id} providerId={provider.id} showLabel={false} />
        </span>
      </div>
      <div className="relative flex shrink-0 items-center gap-3">
        <ModelHealth status={status} />
        <ModelTagsWithLabel
          model={model}
          provider={provider}
          size={10}
          showTooltip={isNear}
          style={inOneLine}
        />
      </div>
      <div className={cn('relative flex shrink-0 items-center', isNear && shownWhenNear)}>
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label={labelled(t('settings.models.edit'), model.name)}
          disabled={disabled}
          onClick={() => onEdit(model.id)}
        >
          {isNear && <PencilIcon aria-hidden />}
        </Button>
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label={labelled(t('common.delete'), model.name)}
          disabled={disabled}
          onClick={() => onDelete(model)}
        >
          {isNear && <Trash2Icon aria-hidden />}
        </Button>
      </div>
    </div>
  )
})

const inOneLine = { flexWrap: 'nowrap' } as const

const shownWhenNear = 'opacity-0 group-focus-within:opacity-100 group-hover:opacity-100'

/** Whether the pointer or the keyboard has been here: what shows only then is drawn only then. */
function useIsNear() {
  const [isNear, setIsNear] = useState(false)
  const come = () => setIsNear(true)
  return [isNear, { onPointerEnter: come, onFocus: come }] as const
}

/** Whether a model answered when it was asked last, and how fast. */
export function ModelHealth({ status }: { status: ModelStatus | undefined }) {
  const { t } = useTranslation()
  if (!status) return null
  if (status.checking) return <DotsLoader size={3} />
  const seconds = status.latency !== undefined && (
    <span className="text-xs text-muted-foreground tabular-nums">
      {t('settings.models.check.latency', { seconds: formatDecimal(status.latency / 1000, 1) })}
    </span>
  )
  if (status.kind === 'ok') return seconds || null
  const reason = status.error && healthCheckErrorToDisplayString(status.error)
  return (
    <NormalTooltip content={reason} isDisabled={!reason}>
      <span className="flex shrink-0 items-center gap-1.5 text-xs text-destructive">
        {t('settings.models.check.failed')}
        {seconds}
      </span>
    </NormalTooltip>
  )
}

interface ModelTagsWithLabelProps {
  model: Model
  provider: Provider
  showFree?: boolean
  showReasoning?: boolean
  showToolsCalling?: boolean
  size?: number
  showTooltip?: boolean
  style?: CSSProperties
}

export const ModelTagsWithLabel = memo(function ModelTagsWithLabel({
  model,
  provider,
  showFree = true,
  showReasoning = true,
  showToolsCalling = true,
  size = 8,
  showTooltip = true,
  style,
}: ModelTagsWithLabelProps) {
  const { t } = useTranslation()
  const tags = getModelDisplayTags(model, { showFree, showReasoning, showToolsCalling }, provider)
  return (
    <div data-ui="settings.model-tags-with-label" className="flex shrink-0 flex-wrap gap-1" style={style}>
      {showTooltip ? (
        tags.map((tag) => <ModelTag key={tag} tag={tag} size={size} showLabel={false} />)
      ) : (
        <ModelTagPictures tags={tags} t={t} />
      )}
    </div>
  )
})

/** The full models of which ZentriAI lends a taste. */
const FREE_TRIAL_MODELS: Readonly<Record<string, string>> = {
  'Qwen/Qwen3-8B': 'zentriin',
  'Qwen/Qwen3-Next-80B-A3B-Instruct': 'zentriin',
}

interface FreeTrialModelTagProps {
  modelId: string
  providerId: string
  showLabel?: boolean
}

/** Leads to the service that offers the full model. */
function FreeTrialModelTag({ modelId, providerId, showLabel = true }: FreeTrialModelTagProps) {
  const { t } = useTranslation()
  const rawId = isUniqueModelId(modelId) ? parseUniqueModelId(modelId).modelId : modelId
  const owner = providerId === 'zentriai' ? FREE_TRIAL_MODELS[rawId] : undefined
  if (!owner) return null
  const name = t(getProviderLabelKey(owner))
  const open = () => openSettingsTab(`/settings/provider?id=${owner}`)
  if (!showLabel)
    return (
      <CustomTag
        color="#1677ff"
        size={11}
        icon={<ArrowUpRightIcon size={11} aria-hidden />}
        onClick={(event) => {
          event.stopPropagation()
          open()
        }}
      >
        {name}
      </CustomTag>
    )
  return (
    <span data-ui="settings.free-trial-model-tag" className="flex items-center gap-1.5 text-xs">
      <IndicatorLight size={6} color="var(--primary)" animation={false} shadow={false} />
      {t('common.powered_by')}
      <Button data-ui="settings.free-trial-model-tag.action.select" variant="link" size="xs" onClick={open}>
        {name}
      </Button>
    </span>
  )
}
