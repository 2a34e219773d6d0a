import type { Skill } from '@shared/data/skill'
import type { SystemSkill } from '@shared/ipc/skills'
import { useCallback, useRef, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'

import { useIpcQuery } from '../useIpcQuery'

const NONE: readonly SystemSkill[] = []

/** The skills that other programs on this computer have, and the function that imports one. */
export function useSystemSkills() {
  const { data: skills = NONE, error, isLoading, refetch: discover } = useIpcQuery('skill.discover_system')
  const [importing, setImporting] = useState<ReadonlySet<string>>(new Set())
  const running = useRef(new Set<string>())

  /** Imports a skill. Resolves to undefined if it isn't available, or is being imported already. */
  const importSkill = useCallback(
    async ({ id, status, directoryPath }: SystemSkill): Promise<Skill | undefined> => {
      // Checked with a ref, since a second click can come before the next render.
      if (status !== 'available' || running.current.has(id)) return undefined
      running.current.add(id)
      setImporting(new Set(running.current))
      try {
        return await ipcApi.request('skill.import_system', { directoryPath })
      } finally {
        await discover()
        running.current.delete(id)
        setImporting(new Set(running.current))
      }
    },
    [discover],
  )
  return { skills, isLoading, error, discover, importSkill, importing }
}
