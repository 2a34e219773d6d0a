import { ChevronDownIcon } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'

import { Button, cn } from '@renderer/components/kit'

interface ContextButtonProps extends Omit<ComponentProps<typeof Button>, 'children'> {
  icon: ReactNode
  label: ReactNode
  /** Seen only where the label has no room. */
  isIconSpare?: boolean
  /** Something can be chosen. */
  hasMenu?: boolean
}

/** Who takes part in a conversation, in its top bar. Where that is narrow, icons alone remain. */
export function ContextButton({
  icon,
  label,
  isIconSpare = false,
  hasMenu = true,
  className,
  ...rest
}: ContextButtonProps) {
  return (
    <Button
      variant="ghost"
      size="sm"
      {...rest}
      className={cn('max-w-56 min-w-0 shrink gap-1.5 px-2 font-normal [&>svg]:shrink-0', className)}
    >
      <span className={cn('flex shrink-0 items-center', isIconSpare && '@2xs/top-bar:hidden')}>{icon}</span>
      <span className="truncate @max-2xs/top-bar:sr-only">{label}</span>
      {hasMenu && <ChevronDownIcon aria-hidden size={14} className="text-icon @max-2xs/top-bar:hidden" />}
    </Button>
  )
}
