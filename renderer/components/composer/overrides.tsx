import { createContext, type ReactNode, use, useEffect, useState } from 'react'

/** What takes the composer's place for a while, such as a question that has to be answered first. */
export interface ComposerOverride {
  /** Another one begins anew. */
  id: string
  /** Says what it is while it waits. */
  title: string
  /** What it asks, for who can't see it. */
  question: string
  render: (props: { className?: string }) => ReactNode
}

const NONE: readonly ComposerOverride[] = []
const ActiveContext = createContext<ComposerOverride | undefined>(undefined)
const RegisterContext = createContext<(overrides: readonly ComposerOverride[]) => void>(() => {})

/** Stands around a conversation and its composer, so that what happens in one can be asked in the other. */
export function ComposerOverridesProvider({ children }: { children: ReactNode }) {
  const [overrides, setOverrides] = useState(NONE)
  return (
    <RegisterContext value={setOverrides}>
      <ActiveContext value={overrides[0]}>{children}</ActiveContext>
    </RegisterContext>
  )
}

/** The first of them is shown. Hand in the same list while nothing has changed. */
export function useComposerOverrides(overrides: readonly ComposerOverride[]): void {
  const register = use(RegisterContext)
  useEffect(() => {
    register(overrides)
    return () => register(NONE)
  }, [register, overrides])
}

export const useActiveComposerOverride = (): ComposerOverride | undefined => use(ActiveContext)
