import { type FailureKind, kindOf } from '@shared/errors/failureKinds'
import type { AI_REQUEST_FAILED } from '@shared/ipc/ai'

import { fieldsOf } from './fieldsOf'

// Written out, since the module of the routes would bring all their schemas into the page.
export const REQUEST_FAILED: typeof AI_REQUEST_FAILED = 'AI_REQUEST_FAILED'

interface Facts {
  kind?: FailureKind
  path?: unknown
  providerId?: unknown
}

/** What the main process has sent along: on the failure itself, or as its data or details. */
export function findFacts(failure: unknown): Facts {
  const { data, details } = fieldsOf(failure)
  for (const record of [failure, data, details].map(fieldsOf)) {
    const kind = kindOf(record)
    if (kind) return { ...record, kind }
  }
  return {}
}

/** Only a service's words tell of credit and keys. In others "payment" may be the name of a folder. */
export function isFromService(failure: unknown): boolean {
  const { kind } = findFacts(failure)
  if (kind) return kind === 'service'
  const { code, data, cause, lastError } = fieldsOf(failure)
  const said = [failure, data, cause, lastError].map(fieldsOf)
  return code === REQUEST_FAILED || said.some((record) => record['statusCode'] || record['responseBody'])
}
