import type { LucideIcon } from 'lucide-react'
import { type ReactNode, useId } from 'react'

import { Button } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'

interface AboutActionRowProps {
  icon: LucideIcon
  title: ReactNode
  actionLabel: ReactNode
  isBusy?: boolean
  onAction: () => void
}

export function AboutActionRow({ actionLabel, icon: Icon, isBusy, onAction, title }: AboutActionRowProps) {
  const id = useId()
  return (
    <SettingRow role="group" aria-labelledby={id}>
      <span id={id} className="flex min-w-0 grow items-center gap-3 text-sm">
        <Icon size={16} aria-hidden className="text-icon" />
        {title}
      </span>
      <Button variant="outline" size="sm" loading={isBusy} onClick={onAction}>
        {actionLabel}
      </Button>
    </SettingRow>
  )
}
