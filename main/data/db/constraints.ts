import { DataApiErrorFactory, type DataApiError } from '@shared/data/api/errors'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('Constraints')

/** What the database refused. */
type ConstraintFailure =
  | { kind: 'unique'; columns: string[] }
  | { kind: 'foreign_key' }
  | { kind: 'not_null'; columns: string[] }
  | { kind: 'check'; constraintName: string | undefined }

/** The error to throw for each kind; a kind without an entry passes through as it is. */
export type ConstraintHandlers = {
  unique?: (columns: string[]) => Error
  foreignKey?: () => Error
  check?: (constraintName: string | undefined) => Error
  notNull?: (columns: string[]) => Error
}

/** Runs a statement or a whole transaction and words the constraints that it breaks. */
export function withSqliteErrors<T>(operation: () => T, handlers: ConstraintHandlers): T {
  try {
    return operation()
  } catch (error) {
    return mapSqliteError(error, handlers)
  }
}

/** The usual wording. Replace single entries where a resource has a better one. */
export function defaultHandlersFor(resource: string, id: string): Required<ConstraintHandlers> {
  const item = `${resource} '${id}'`
  const invalid = (message: string): DataApiError =>
    DataApiErrorFactory.validation({ _root: [message] }, message)
  return {
    unique: () => DataApiErrorFactory.conflict(`${item} already exists`, resource),
    foreignKey: () => DataApiErrorFactory.notFound(resource, id),
    check: (name) =>
      invalid(name ? `${item} failed CHECK constraint '${name}'` : `${item} failed a CHECK constraint`),
    notNull: (columns) => {
      if (!columns.length) return invalid(`${item} is missing a required field`)
      const fields = `required field${columns.length > 1 ? 's' : ''}`
      return DataApiErrorFactory.validation(
        Object.fromEntries(columns.map((column) => [column, ['is required']])),
        `${item} missing ${fields}: ${columns.join(', ')}`,
      )
    },
  }
}

function mapSqliteError(error: unknown, handlers: ConstraintHandlers): never {
  const failure = classifySqliteError(error)
  switch (failure?.kind) {
    case 'unique':
      throw handlers.unique?.(failure.columns) ?? error
    case 'foreign_key':
      throw handlers.foreignKey?.() ?? error
    case 'check':
      throw handlers.check?.(failure.constraintName) ?? error
    case 'not_null':
      throw handlers.notNull?.(failure.columns) ?? error
    default:
      throw error
  }
}

/** The query builder may wrap the driver's error, so the causes count too. */
export function classifySqliteError(error: unknown): ConstraintFailure | undefined {
  const seen = new Set<unknown>()
  for (let link = error; link != null && !seen.has(link); link = (link as { cause?: unknown }).cause) {
    seen.add(link)
    const { code, message } = link as { code?: unknown; message?: unknown }
    const text = typeof message === 'string' ? message : ''
    const failure = classifyCode(code, text) ?? classifyMessage(text)
    if (failure) return failure
  }
  return undefined
}

function classifyCode(code: unknown, message: string): ConstraintFailure | undefined {
  switch (code) {
    case 'SQLITE_CONSTRAINT_UNIQUE':
    case 'SQLITE_CONSTRAINT_PRIMARYKEY':
    case 'SQLITE_CONSTRAINT_ROWID':
      return describe('UNIQUE', message)
    case 'SQLITE_CONSTRAINT_FOREIGNKEY':
      return describe('FOREIGN KEY', message)
    case 'SQLITE_CONSTRAINT_NOTNULL':
      return describe('NOT NULL', message)
    case 'SQLITE_CONSTRAINT_CHECK':
      return describe('CHECK', message)
    default:
      return undefined
  }
}

const KINDS = ['UNIQUE', 'FOREIGN KEY', 'NOT NULL', 'CHECK'] as const

function classifyMessage(message: string): ConstraintFailure | undefined {
  const kind = KINDS.find((words) => message.includes(`${words} constraint failed`))
  if (!kind) return undefined
  logger.warn(`classifySqliteError fell back to message match for ${kind}`, { message })
  return describe(kind, message)
}

function describe(kind: (typeof KINDS)[number], message: string): ConstraintFailure {
  const named = message.split(`${kind} constraint failed: `)[1]
  // SQLite writes "table.column".
  const columns = named ? named.split(', ').map((column) => column.slice(column.indexOf('.') + 1)) : []
  switch (kind) {
    case 'UNIQUE':
      return { kind: 'unique', columns }
    case 'FOREIGN KEY':
      return { kind: 'foreign_key' }
    case 'NOT NULL':
      return { kind: 'not_null', columns }
    case 'CHECK':
      return { kind: 'check', constraintName: named }
  }
}
