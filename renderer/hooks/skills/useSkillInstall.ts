import type { Skill } from '@shared/data/skill'
import { useCallback, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'

/** Installs skills from the marketplaces, and tells which ones are being installed. */
export function useSkillInstall() {
  const [running, setRunning] = useState<readonly string[]>([])
  const install = useCallback(async (installSource: string): Promise<Skill> => {
    setRunning((sources) => [...sources, installSource])
    try {
      return await ipcApi.request('skill.install', { installSource })
    } finally {
      // Removes only one entry, since the same skill may be installed twice at a time.
      setRunning((sources) => sources.toSpliced(sources.indexOf(installSource), 1))
    }
  }, [])
  return { install, isInstalling: (installSource: string) => running.includes(installSource) }
}
