import type { TerminalEntry } from '@shared/ipc/codingTools'

import { isMac, isWin } from '@renderer/components/kit'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'

const NONE: readonly TerminalEntry[] = []

/** Empty where the desktop has a choice of its own. */
export function useAvailableTerminals(): readonly TerminalEntry[] {
  const { data = NONE } = useIpcQuery('code_cli.get_available_terminals', undefined, {
    enabled: isMac || isWin,
  })
  return data
}
