import type { Agent } from '@shared/data/agent'
import { ShieldIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { PERMISSION_MODES } from '@renderer/components/composer/tools/agentTools'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
  toast,
} from '@renderer/components/kit'
import { formatErrorMessage } from '@renderer/services/errors'

import { usePermissionMode } from './usePermissionMode'

interface PermissionModeControlProps {
  sessionId: string
  agent: Agent
  onClose: () => void
}

/** How much the agent may do without asking, always in sight. */
export function PermissionModeControl({ sessionId, agent, onClose }: PermissionModeControlProps) {
  const { t } = useTranslation()
  const { mode: currentMode, changeMode } = usePermissionMode(sessionId, agent)
  const current = PERMISSION_MODES.find(({ mode }) => mode === currentMode) ?? PERMISSION_MODES[0]
  const title = t(`agent.settings.permissionMode.${current.mode}.title`)
  const change = (mode: string) => {
    if (mode === current.mode) return
    changeMode(mode).catch((error: unknown) => toast.error(formatErrorMessage(error)))
  }
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          aria-label={`${t('agent.settings.permissionMode.title')}: ${title}`}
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
        <DropdownMenuRadioGroup value={current.mode} onValueChange={change}>
          {PERMISSION_MODES.map(({ mode }) => (
            <DropdownMenuRadioItem key={mode} value={mode}>
              <span className="flex flex-col">
                {t(`agent.settings.permissionMode.${mode}.title`)}
                <span className="text-xs text-muted-foreground">
                  {t(`agent.settings.permissionMode.${mode}.description`)}
                </span>
              </span>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
