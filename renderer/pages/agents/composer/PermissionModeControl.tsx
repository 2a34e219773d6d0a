import type { Agent } from '@shared/data/agent'
import { ShieldIcon } from 'lucide-react'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'

import { PERMISSION_MODES, PermissionModeDescription } from '@renderer/components/composer/tools/agentTools'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import { usePermissionMode, useRunningMode } from './usePermissionMode'

interface PermissionModeControlProps {
  sessionId: string
  agent: Agent
  onClose: () => void
}

const findMode = (wanted: string) =>
  PERMISSION_MODES.find(({ mode }) => mode === wanted) ?? PERMISSION_MODES[0]

/** How much the agent may do without asking, always in sight: now, and from the person's next message on. */
export function PermissionModeControl({ sessionId, agent, onClose }: PermissionModeControlProps) {
  const { t } = useTranslation()
  const scopeId = useId()
  const { mode: currentMode, changeMode } = usePermissionMode(sessionId, agent)
  const runningMode = useRunningMode(sessionId)
  const current = findMode(currentMode)
  const running = findMode(runningMode ?? currentMode)
  const next = t(`agent.settings.permissionMode.${current.mode}.title`)
  const now = t(`agent.settings.permissionMode.${running.mode}.title`)
  const isChanging = running !== current
  const title = isChanging ? `${now} → ${next}` : next
  const change = (mode: string) => {
    if (mode === current.mode) return
    changeMode(mode).catch(tellFailure)
  }
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          title={isChanging ? t('agent.settings.permissionMode.change', { now, next }) : undefined}
          aria-label={labelled(t('agent.settings.permissionMode.title'), title)}
          className="min-w-0 gap-1.5 px-2 font-normal text-muted-foreground"
        >
          <ShieldIcon aria-hidden />
          <span className="truncate">{title}</span>
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent
        side="top"
        align="start"
        className="w-80"
        onCloseAutoFocus={(event) => {
          event.preventDefault()
          onClose()
        }}
      >
        <p id={scopeId} className="px-2 py-1.5 text-xs text-muted-foreground">
          {t('agent.settings.permissionMode.scope', { name: agent.name })}
        </p>
        <DropdownMenuRadioGroup aria-labelledby={scopeId} value={current.mode} onValueChange={change}>
          {PERMISSION_MODES.map((card) => (
            <DropdownMenuRadioItem key={card.mode} value={card.mode}>
              <span className="flex flex-col">
                {t(`agent.settings.permissionMode.${card.mode}.title`)}
                <span className="text-xs text-muted-foreground">
                  <PermissionModeDescription card={card} />
                </span>
              </span>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
