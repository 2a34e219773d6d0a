import { rm } from 'node:fs/promises'
import path from 'node:path'

import { type RestoreOutcome, restoreOutcomeSchema } from '@shared/ipc/backup'

import { application } from '../../core/application'
import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { readOrNull } from '../../core/fs'

/** How the last restore has ended. Whoever ordered it saw the program end, and must hear of it from the next one. */
const outcomeFile = (): string => path.join(application.getPath('app.userdata'), 'restore-outcome.json')

export async function noteRestoreOutcome(outcome: RestoreOutcome): Promise<void> {
  await atomicWriteFile(outcomeFile(), JSON.stringify(outcome), { mode: 0o600 })
}

export async function readRestoreOutcome(): Promise<RestoreOutcome | null> {
  const text = await readOrNull(outcomeFile())
  return text === null ? null : restoreOutcomeSchema.parse(JSON.parse(text))
}

export const forgetRestoreOutcome = (): Promise<void> => rm(outcomeFile(), { force: true })
