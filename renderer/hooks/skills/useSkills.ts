import type { Skill } from '@shared/data/skill'
import { useEffect } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { useQuery } from '../dataApi'

const logger = loggerService.withContext('useSkills')

const NO_SKILLS: readonly Skill[] = Object.freeze([])

/** The skills of the library. They stay up to date, because the main process reports changes. */
export function useSkills({ enabled = true, search }: { enabled?: boolean; search?: string } = {}) {
  const { data, isLoading, error, refetch } = useQuery('/skills', {
    query: search ? { search } : {},
    enabled,
  })
  useReconcileSkillsOnOpen(enabled)
  return { skills: data ?? NO_SKILLS, isLoading, error, refetch }
}

/** Updates the library when it is opened, because users may put skill folders into it themselves. */
export function useReconcileSkillsOnOpen(enabled: boolean): void {
  useEffect(() => {
    if (!enabled) return
    ipcApi
      .request('skill.reconcile')
      .catch((error: unknown) => logger.warn('Failed to reconcile skills on open', error as Error))
  }, [enabled])
}
