import type { CommandId } from '@shared/command'
import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from 'react'

import { platform } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'

import { type CommandHandler, CommandRuntime } from './CommandRuntime'
import { ContextKeyStore } from './ContextKeyStore'
import { createKeyHandler } from './keyPresses'

// Windows without commands draw them all the same, as disabled.
const ContextKeys = createContext(new ContextKeyStore())
const Runtime = createContext(new CommandRuntime())

export const useCommandRuntime = (): CommandRuntime => useContext(Runtime)

const features = {
  'feature.quick_assistant.enabled': 'feature.quick_assistant.enabled',
  'feature.selection.enabled': 'feature.selection.enabled',
} as const

/** Holds what the conditions of commands, shortcuts and menus ask for. Stands around `CommandProvider`. */
export function CommandContextKeyProvider({ children }: { children: ReactNode }) {
  const [values] = useMultiplePreferences(features)
  const [store] = useState(() => new ContextKeyStore({ platform, ...values }))
  useLayoutEffect(() => store.setBase({ platform, ...values }), [store, values])
  return <ContextKeys value={store}>{children}</ContextKeys>
}

/** The current values; the component draws again when one changes. */
export function useCommandContextReader(): ReadonlyMap<string, unknown> {
  const store = useContext(ContextKeys)
  return useSyncExternalStore(store.subscribe, store.getSnapshot)
}

/** Sets a context key while the component is shown. */
export function useCommandContextKey(key: string, value: unknown): void {
  const store = useContext(ContextKeys)
  useEffect(() => store.register(key, value), [store, key, value])
}

/** Lets pages handle commands, and pressed keys find them. */
export function CommandProvider({ children }: { children: ReactNode }) {
  const store = useContext(ContextKeys)
  const [runtime] = useState(() => new CommandRuntime(store.getSnapshot))
  useEffect(() => {
    const handleKey = createKeyHandler(runtime, store.getSnapshot)
    window.addEventListener('keydown', handleKey)
    return () => window.removeEventListener('keydown', handleKey)
  }, [runtime, store])
  return <Runtime value={runtime}>{children}</Runtime>
}

/**
 * Runs a command of the page while the component is shown:
 *
 *     useCommandHandler('topic.rename', startRenaming, { enabled: Boolean(topic) })
 */
export function useCommandHandler(
  command: CommandId,
  handler: CommandHandler,
  { enabled = true }: { enabled?: boolean } = {},
): void {
  const runtime = useCommandRuntime()
  const latest = useLatest(handler)
  const run = useCallback(() => latest.current(), [latest])
  useEffect(() => runtime.registerHandler(command, run, enabled), [runtime, command, run, enabled])
}
