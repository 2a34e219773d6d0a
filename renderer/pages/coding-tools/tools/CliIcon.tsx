import type { CodeCli } from '@shared/data/preference'

import { IconAvatar, resolveProviderIconRef, useIcon } from '@renderer/assets/logos'
import { cn } from '@renderer/components/kit'

/** Tools whose logo goes by another name than theirs. */
const CLI_ICONS: Partial<Record<CodeCli, string>> = {
  'gemini-cli': 'gemini',
  'qwen-code': 'qwen',
  'kimi-code': 'moonshot',
  'github-copilot-cli': 'copilot',
}

interface CliIconProps {
  id: CodeCli
  size?: number
  className?: string
}

/** The tool's logo, or its letter. */
export function CliIcon({ id, size = 28, className }: CliIconProps) {
  const Icon = useIcon(resolveProviderIconRef(CLI_ICONS[id] ?? id))
  if (Icon) return <IconAvatar icon={Icon} size={size} shape="rounded" className={className} />
  return (
    <span
      data-ui="code.cli-icon"
      aria-hidden
      className={cn(
        'flex shrink-0 items-center justify-center rounded-md bg-muted font-medium text-muted-foreground',
        className,
      )}
      style={{ width: size, height: size, fontSize: size * 0.4 }}
    >
      {id[0]!.toUpperCase()}
    </span>
  )
}
