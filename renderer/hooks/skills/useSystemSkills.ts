import type { Skill } from '@shared/data/skill'
import type { SystemSkill } from '@shared/ipc/skills'
import { useCallback, useEffect, useRef, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useSystemSkills')

/** The skills that other programs of this computer have, and the way to take them over. */
export function useSystemSkills() {
  const [found, setFound] = useState<{ skills?: readonly SystemSkill[]; error?: Error }>({})
  const [importing, setImporting] = useState<ReadonlySet<string>>(new Set())
  const latestSearch = useRef(0)
  const running = useRef(new Set<string>())

  const discover = useCallback(async () => {
    const search = ++latestSearch.current
    const settle = (next: typeof found) => search === latestSearch.current && setFound(next)
    try {
      const skills = await ipcApi.request('skill.discover_system')
      settle({ skills })
    } catch (error) {
      logger.warn('Failed to discover system skills', error as Error)
      settle({ error: error as Error })
    }
  }, [])
  useEffect(() => {
    void discover()
  }, [discover])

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
  return {
    skills: found.skills ?? [],
    isLoading: !found.skills && !found.error,
    error: found.error,
    discover,
    importSkill,
    importing,
  }
}
