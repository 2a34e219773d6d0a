import type { CommandId } from '@shared/command'
import type { ReactNode } from 'react'

import { cn, Kbd, Tooltip, type TooltipProps } from '@renderer/components/kit'

import { useResolvedCommand } from './resolvedCommands'

interface CommandTooltipProps extends Omit<TooltipProps, 'content' | 'title'> {
  command: CommandId
  children: ReactNode
  /** In place of the command's own name. */
  label?: ReactNode
}

/** Names a command beside the button that runs it, with its shortcut. */
export function CommandTooltip({ command, label, ...rest }: CommandTooltipProps) {
  const resolved = useResolvedCommand(command)
  const text = label ?? resolved.label
  const content = resolved.shortcutLabel ? (
    <span data-ui="command.tooltip" className="inline-flex items-center gap-2">
      {text}
      <Kbd>{resolved.shortcutLabel}</Kbd>
    </span>
  ) : (
    text
  )
  return <Tooltip {...rest} content={content} />
}

/** A command's shortcut in a row, seen while the row (a `group`) is hovered or has the keyboard. */
export function CommandHint({ command, className }: { command: CommandId; className?: string }) {
  const { shortcutLabel } = useResolvedCommand(command)
  if (!shortcutLabel) return null
  return (
    <Kbd
      aria-hidden
      className={cn(
        'opacity-0 transition-opacity duration-150 group-hover:opacity-100 group-focus-visible:opacity-100',
        className,
      )}
    >
      {shortcutLabel}
    </Kbd>
  )
}
