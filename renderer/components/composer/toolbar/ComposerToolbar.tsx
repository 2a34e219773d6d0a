import { PlusIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, Tooltip } from '@renderer/components/kit'

import type { ComposerEditor } from '../editor/ComposerEditor'
import { type ComposerTool, opensList } from '../panel/items'

interface ComposerToolbarProps {
  editor: ComposerEditor
  tools: readonly ComposerTool[]
  pinnedToolIds: readonly string[]
  isOpen: (path?: readonly string[]) => boolean
  /** Opens the list of all tools, or that of one. */
  onOpen: (path?: readonly string[]) => void
  /** The tools alone stand before the text. */
  isCompact?: boolean
  children: ReactNode
}

/** The tools that the user wants at hand, and those that are switched on. */
export function ComposerToolbar({
  editor,
  tools,
  pinnedToolIds,
  isOpen,
  onOpen,
  isCompact = false,
  children,
}: ComposerToolbarProps) {
  const { t } = useTranslation()
  const pinned = pinnedToolIds.flatMap((id) => tools.find((tool) => tool.id === id) ?? [])
  const active = tools.filter((tool) => tool.isActive && !tool.isDisabled && !pinned.includes(tool))
  return (
    <div
      data-ui="chat.composer-toolbar-controls"
      className={cn(
        'flex items-center gap-0.5',
        isCompact ? 'order-1 py-2 pl-2' : '@container min-w-0 flex-1 flex-wrap',
      )}
    >
      {tools.length > 0 && (
        <Tooltip content={t('settings.quickPanel.title')}>
          <Button
            data-ui="chat.composer-tool-menu"
            variant="ghost"
            size="icon"
            className="size-8 rounded-full"
            aria-label={t('settings.quickPanel.title')}
            aria-haspopup="listbox"
            aria-expanded={isOpen()}
            // Or else the list would close with the focus of the text.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onOpen()}
          >
            <PlusIcon aria-hidden />
          </Button>
        </Tooltip>
      )}
      {[...pinned, ...active].map((tool) => (
        <ToolButton
          key={tool.id}
          tool={tool}
          isOpen={isOpen([tool.id])}
          onClick={() => (opensList(tool) ? onOpen([tool.id]) : tool.run?.({ editor }))}
        />
      ))}
      <div className={isCompact ? 'hidden' : 'contents'}>{children}</div>
    </div>
  )
}

interface ToolButtonProps {
  tool: ComposerTool
  isOpen: boolean
  onClick: () => void
}

function ToolButton({ tool, isOpen, onClick }: ToolButtonProps) {
  const { label, icon, isActive, isDisabled, disabledReason } = tool
  const hasList = opensList(tool)
  return (
    <Tooltip content={(isDisabled && disabledReason) || label}>
      <Button
        variant="ghost"
        size="icon"
        className={cn(
          'h-8 w-auto min-w-8 gap-1.5 rounded-full px-2 text-sm font-normal [&_svg]:size-4',
          isActive && 'bg-primary/10 text-primary-text hover:bg-primary/15',
        )}
        aria-label={label}
        aria-pressed={hasList ? undefined : isActive}
        aria-haspopup={hasList ? 'listbox' : undefined}
        aria-expanded={hasList ? isOpen : undefined}
        aria-disabled={isDisabled}
        data-active={isActive || undefined}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => !isDisabled && onClick()}
      >
        {icon}
        {isActive && <span className="truncate @max-sm:hidden">{label}</span>}
      </Button>
    </Tooltip>
  )
}
