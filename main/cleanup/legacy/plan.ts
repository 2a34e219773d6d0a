import { type CleanupIssue, type CleanupTarget, inspectTarget } from '../targets'

/** What the previous generation has left, gathered afresh for every look and every run. */
export interface LegacyCleanupPlan {
  targets: CleanupTarget[]
  mutations: LegacyHomeConfigMutation[]
  issues: CleanupIssue[]
}

/** The file stays, without what it says of this installation. */
export interface LegacyHomeConfigMutation extends CleanupTarget {
  executablePath: string
  /** Where the data are, as our own note says. */
  migratedPath: string
  estimatedBytes: number
}

/** False also when it isn't there; only what is refused becomes an issue. */
export async function mayGo(plan: LegacyCleanupPlan, target: CleanupTarget): Promise<boolean> {
  const verdict = await inspectTarget(target)
  if (verdict === 'invalid') refuse(plan, target.item, 'unsafe_target')
  return verdict === 'valid'
}

export function refuse(plan: LegacyCleanupPlan, item: string, reason: CleanupIssue['reason']): void {
  plan.issues.push({ item, reason })
}
