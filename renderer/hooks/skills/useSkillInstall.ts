import type { Skill } from '@shared/data/skill'
import { useCallback, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'

/** Installs skills of the marketplaces, and knows which are on their way. */
export function useSkillInstall() {
  const [running, setRunning] = useState<readonly string[]>([])
  /** Rejects with the reason. */
  const install = useCallback(async (installSource: string): Promise<Skill> => {
    setRunning((sources) => [...sources, installSource])
    try {
      return await ipcApi.request('skill.install', { installSource })
    } finally {
      // The same one may be on its way twice.
      setRunning((sources) => sources.toSpliced(sources.indexOf(installSource), 1))
    }
  }, [])
  return { install, isInstalling: (installSource: string) => running.includes(installSource) }
}
