import {
  ClipboardListIcon,
  HandIcon,
  type LucideIcon,
  PencilIcon,
  ShieldIcon,
  ShieldOffIcon,
  SquarePenIcon,
  TerminalIcon,
} from 'lucide-react'
import { useMemo, useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandRuntime } from '@renderer/command'
import { cn, type SelectOption } from '@renderer/components/kit'
import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { tellFailure } from '@renderer/services/tellFailure'

import type { ComposerTool } from '../panel/items'

/** How much an agent may do without asking, from little to everything. */
export const PERMISSION_MODES = [
  { mode: 'default', icon: HandIcon },
  { mode: 'plan', icon: ClipboardListIcon },
  { mode: 'acceptEdits', icon: PencilIcon, hasWarning: true },
  { mode: 'bypassPermissions', icon: ShieldOffIcon, hasWarning: true, isDangerous: true },
] as const satisfies readonly {
  mode: string
  icon: LucideIcon
  hasWarning?: boolean
  isDangerous?: boolean
}[]

type PermissionModeCard = (typeof PERMISSION_MODES)[number]
type PermissionMode = PermissionModeCard['mode']

/** For a field that chooses one of them. */
export function usePermissionModeOptions(): SelectOption[] {
  const { t } = useTranslation()
  return PERMISSION_MODES.map(({ mode, icon: Icon, ...card }) => ({
    value: mode,
    label: (
      <span className={cn('flex items-center gap-2', 'isDangerous' in card && 'text-destructive')}>
        <Icon aria-hidden size={16} />
        {t(`agent.settings.permissionMode.${mode}.title`)}
      </span>
    ),
  }))
}

/** What an agent may do in it, and what can come of that. */
export function PermissionModeDescription({ card }: { card: PermissionModeCard }) {
  const { t } = useTranslation()
  const description = t(`agent.settings.permissionMode.${card.mode}.description`)
  return (
    <>
      {description}
      {'hasWarning' in card && (
        <span className={'isDangerous' in card ? 'text-destructive' : 'text-warning'}>
          {/[.。]$/.test(description) ? ' ' : ' · '}
          {t(`agent.settings.permissionMode.${card.mode}.warning`)}
        </span>
      )}
    </>
  )
}

/** What the agent of a session may do without asking. */
export function usePermissionModeTool(
  currentMode: string = 'default',
  onChange: (mode: PermissionMode) => Promise<unknown>,
): ComposerTool {
  const { t } = useTranslation()
  return useMemo(() => {
    const current = PERMISSION_MODES.find(({ mode }) => mode === currentMode)
    const CurrentIcon = current?.icon ?? ShieldIcon
    return {
      id: 'permission-mode',
      label: t('agent.settings.permissionMode.title'),
      description: current && t(`agent.settings.permissionMode.${current.mode}.title`),
      searchAliases: ['permission mode'],
      icon: <CurrentIcon aria-hidden />,
      items: PERMISSION_MODES.map((card) => {
        const { mode, icon: Icon } = card
        return {
          id: `permission-mode-${mode}`,
          label: t(`agent.settings.permissionMode.${mode}.title`),
          description: <PermissionModeDescription card={card} />,
          icon: <Icon aria-hidden />,
          isActive: mode === currentMode,
          run() {
            if (mode === currentMode) return
            onChange(mode).catch((error: unknown) => tellFailure(error))
          },
        }
      }),
    }
  }, [currentMode, onChange, t])
}

const NONE: readonly ComposerTool[] = []

/** Only where the page can make sessions. */
export function useNewSessionTool(): readonly ComposerTool[] {
  const { t } = useTranslation()
  const commands = useCommandRuntime()
  const isOffered = useSyncExternalStore(commands.subscribe, () => commands.hasHandler('topic.create'))
  return useMemo(
    () =>
      isOffered
        ? [
            {
              id: 'new-session',
              label: t('agent.session.new'),
              icon: <SquarePenIcon aria-hidden />,
              run: () => commands.execute('topic.create'),
            },
          ]
        : NONE,
    [isOffered, commands, t],
  )
}

/** These are offered by their own names. */
const SKILL = /^(?:library|workspace):/

/** The commands that the program of a session understands. */
export function useSlashCommandTools(sessionId: string): readonly ComposerTool[] {
  const { t } = useTranslation()
  const commands = useSharedCacheValue(`agent.session.slash_commands.${sessionId}`)
  return useMemo(
    () =>
      (commands ?? [])
        .filter(({ name }) => !SKILL.test(name))
        .map(({ name, description }) => {
          const command = `/${name.replace(/^\//, '')}`
          return {
            id: `slash-command:${command}`,
            label: command,
            // The program tells them in English; newer commands than ours keep its words.
            description: t(`chat.input.slash_commands.description.${name}`, { defaultValue: description }),
            searchAliases: [t('chat.input.slash_commands.title')],
            icon: <TerminalIcon aria-hidden />,
            run: ({ editor }) => editor.insertText(`${command} `),
          }
        }),
    [commands, t],
  )
}
