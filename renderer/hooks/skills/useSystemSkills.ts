import type { Skill } from '@shared/data/skill'
import type { SystemSkill } from '@shared/ipc/skills'
import { useCallback, useRef, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'

import { useIpcQuery } from '../useIpcQuery'

const NONE: readonly SystemSkill[] = []

/** The skills that other programs of this computer have, and the way to take them over. */
export function useSystemSkills() {
  const { data: skills = NONE, error, isLoading, refetch: discover } = useIpcQuery('skill.discover_system')
  const [importing, setImporting] = useState<ReadonlySet<string>>(new Set())
  const running = useRef(new Set<string>())

  /** Rejects with the reason; nothing for one that is on its way already. */
  const importSkill = useCallback(
    async ({ id, status, directoryPath }: SystemSkill): Promise<Skill | undefined> => {
      // A second click comes before the first one is drawn.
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
