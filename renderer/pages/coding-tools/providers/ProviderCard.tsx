import { type CodeCli, isApiGatewayProviderId } from '@shared/data/preference'
import type { Provider } from '@shared/data/provider'
import { ArrowUpToLineIcon, SlidersHorizontalIcon, WaypointsIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, NormalTooltip, Switch } from '@renderer/components/kit'
import { ProviderAvatar } from '@renderer/components/provider'
import { labelled } from '@renderer/i18n/formats'

import { CliIcon } from '../tools/CliIcon'

interface CardProps {
  icon: ReactNode
  name: string
  /** The model, or what this way to models is. */
  detail: string | undefined
  isCurrent: boolean
  isBusy: boolean
  isDragging: boolean
  onToggleCurrent: () => void
  onConfigure?: (() => void) | undefined
  onMoveToTop?: (() => void) | undefined
}

function Card({
  icon,
  name,
  detail,
  isCurrent,
  isBusy,
  isDragging,
  onToggleCurrent,
  onConfigure,
  onMoveToTop,
}: CardProps) {
  const { t } = useTranslation()
  return (
    <div
      className={cn(
        'group/card flex min-h-14 cursor-default items-center gap-3 rounded-xl border bg-card px-4 py-2',
        isDragging && 'shadow-md',
      )}
    >
      {icon}
      <div className="min-w-0 flex-1">
        <div title={name} className="truncate text-sm">
          {name}
        </div>
        {detail && (
          <div title={detail} className="line-clamp-2 text-xs text-muted-foreground">
            {detail}
          </div>
        )}
      </div>
      <div className="flex shrink-0 items-center opacity-0 group-focus-within/card:opacity-100 group-hover/card:opacity-100">
        {onMoveToTop && (
          <CardButton label={t('code.move_to_top')} name={name} onClick={onMoveToTop}>
            <ArrowUpToLineIcon aria-hidden />
          </CardButton>
        )}
        {onConfigure && (
          <CardButton label={t('code.configure')} name={name} onClick={onConfigure}>
            <SlidersHorizontalIcon aria-hidden />
          </CardButton>
        )}
      </div>
      <Switch
        size="sm"
        aria-label={name}
        checked={isCurrent}
        loading={isBusy}
        onCheckedChange={onToggleCurrent}
      />
    </div>
  )
}

interface CardButtonProps {
  label: string
  name: string
  onClick: () => void
  children: ReactNode
}

const CardButton = ({ label, name, onClick, children }: CardButtonProps) => (
  <NormalTooltip content={label} delayDuration={500}>
    <Button variant="ghost" size="icon-sm" aria-label={labelled(label, name)} onClick={onClick}>
      {children}
    </Button>
  </NormalTooltip>
)

export function ProviderCard({
  provider,
  modelName,
  ...card
}: Omit<CardProps, 'icon' | 'detail'> & { provider: Provider; modelName: string | undefined }) {
  const { t } = useTranslation()
  const isGateway = isApiGatewayProviderId(provider.id)
  return (
    <Card
      {...card}
      icon={
        isGateway ? (
          <span className="flex size-7 shrink-0 items-center justify-center rounded-md bg-muted text-icon">
            <WaypointsIcon size={16} aria-hidden />
          </span>
        ) : (
          <ProviderAvatar provider={provider} size={28} />
        )
      }
      detail={modelName ?? (isGateway ? t('code.api_gateway.description') : undefined)}
    />
  )
}

export function OwnLoginCard({
  cliTool,
  ...card
}: Omit<CardProps, 'icon' | 'detail'> & { cliTool: CodeCli }) {
  const { t } = useTranslation()
  return <Card {...card} icon={<CliIcon id={cliTool} />} detail={t('code.own_login.description')} />
}
