import type { BackupErrorCode } from '../ipc/backup'

interface FailureRow {
  /** Key of the text that pages show; `{{provider}}` in it is the service. */
  textKey?: string
  /** Error codes and names that systems and libraries use for it. */
  codes?: readonly string[]
}

const backup = {
  BACKUP_BUSY: { textKey: 'error.backup.busy' },
  BACKUP_NOT_FOUND: { textKey: 'error.backup.not_found' },
  BACKUP_NOT_THIS_APP: { textKey: 'error.backup.not_this_app' },
  BACKUP_UNSUPPORTED_VERSION: { textKey: 'error.backup.unsupported_version' },
  BACKUP_INCOMPLETE: { textKey: 'error.backup.incomplete' },
  BACKUP_DAMAGED_DATA: { textKey: 'error.backup.damaged_data' },
  BACKUP_OWN_FOLDER: { textKey: 'error.backup.own_folder' },
  BACKUP_NO_FOLDER: { textKey: 'error.file.missing' },
  BACKUP_NOT_WRITABLE: { textKey: 'settings.data.local.directory.select_error_write_permission' },
  BACKUP_DISK_FULL: { textKey: 'error.backup.disk_full' },
  BACKUP_SERVER_FULL: { textKey: 'error.backup.server_full' },
  BACKUP_WRONG_ADDRESS: { textKey: 'setup.service.unreachable' },
  BACKUP_NO_BUCKET: { textKey: 'error.backup.no_bucket' },
  BACKUP_WRONG_PASSWORD: { textKey: 'error.backup.wrong_password' },
  BACKUP_WRONG_PAIRING_CODE: { textKey: 'settings.data.lan.refused' },
} satisfies Record<BackupErrorCode, FailureRow>

/**
 * Every kind of failure that pages explain. An error is of a kind by its code, or because it was thrown as a
 * `KnownError` of it. The kind travels with the error to pages and into stored messages.
 */
const rows = {
  // ---- this computer
  disk_full: {
    textKey: 'error.diagnosis.disk_full',
    // SQLITE_IOERR_SHMSIZE is how SQLite fails to open a database on a full disk.
    codes: ['ENOSPC', 'EDQUOT', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE'],
  },
  data_damaged: {
    textKey: 'error.data_damaged',
    codes: [
      'SQLITE_CORRUPT',
      'SQLITE_CORRUPT_INDEX',
      'SQLITE_CORRUPT_SEQUENCE',
      'SQLITE_CORRUPT_VTAB',
      'SQLITE_NOTADB',
    ],
  },
  file_missing: { textKey: 'error.file.missing', codes: ['ENOENT'] },
  file_refused: { textKey: 'error.file.refused', codes: ['EACCES', 'EPERM'] },
  file_in_use: { textKey: 'error.file.in_use', codes: ['EBUSY'] },
  disk_read_only: { textKey: 'error.file.read_only', codes: ['EROFS'] },
  no_program: { textKey: 'error.file.no_program', codes: ['ENOPROGRAM'] },
  not_deleted: { textKey: 'error.file.not_deleted' },
  not_opened: { textKey: 'globalSearch.open_failed', codes: ['ENOTOPENED'] },
  local_model_missing: { textKey: 'chat.local_model_missing' },
  document_locked: { textKey: 'file_preview.locked.title' },
  document_damaged: { textKey: 'knowledge.data_source.failure.damaged' },
  'document_too-large': { textKey: 'translate.files.error.too_large' },
  document_empty: { textKey: 'error.file.no_text' },
  document_unsupported: { textKey: 'knowledge.data_source.failure.unsupported' },
  ...backup,

  // ---- connection to a service
  unreachable: { textKey: 'setup.service.unreachable', codes: ['ECONNREFUSED'] },
  network: {
    textKey: 'error.diagnosis.network',
    codes: ['ENOTFOUND', 'EAI_AGAIN', 'ENETUNREACH', 'EHOSTUNREACH', 'ETIMEDOUT', 'UND_ERR_CONNECT_TIMEOUT'],
  },
  interrupted: { textKey: 'error.diagnosis.interrupted', codes: ['ECONNRESET', 'UND_ERR_SOCKET'] },
  untrusted_certificate: {
    textKey: 'error.untrusted_certificate',
    codes: [
      'CERT_HAS_EXPIRED',
      'CERT_NOT_YET_VALID',
      'DEPTH_ZERO_SELF_SIGNED_CERT',
      'ERR_TLS_CERT_ALTNAME_INVALID',
      'SELF_SIGNED_CERT_IN_CHAIN',
      'UNABLE_TO_GET_ISSUER_CERT',
      'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
      'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
    ],
  },
  no_https: { textKey: 'error.no_https', codes: ['ERR_SSL_WRONG_VERSION_NUMBER'] },
  too_slow: { textKey: 'error.http.504', codes: ['TimeoutError'] },
  web_page: { textKey: 'error.web_page' },
  web_lookup_network_error: { textKey: 'error.web_lookup_network_error' },

  // ---- missing settings of a service
  provider_disabled: { textKey: 'error.provider_disabled' },
  provider_address_missing: { textKey: 'error.provider_address_missing' },
  provider_key_missing: { textKey: 'error.provider_key_missing', codes: ['AI_LoadAPIKeyError'] },
  provider_key_unsendable: { textKey: 'error.provider_key_unsendable' },
  provider_setting_missing: { textKey: 'error.provider_setting_missing', codes: ['AI_LoadSettingError'] },
  vertex_account_missing: { textKey: 'error.vertex_account_missing' },
  signed_out: { textKey: 'error.signed_out' },
  web_search_provider_unavailable: { textKey: 'error.web_search_provider_unavailable' },
  web_search_api_key_missing: { textKey: 'error.web_search_api_key_missing' },
  web_search_api_host_missing: { textKey: 'error.web_search_api_host_missing' },
  web_search_api_host_invalid: { textKey: 'error.web_search_api_host_invalid' },

  // ---- requests refused by a service
  quota: { textKey: 'error.diagnosis.quota' },
  rate_limit: { textKey: 'error.diagnosis.rate_limit' },
  auth: { textKey: 'error.diagnosis.auth' },
  refused: { textKey: 'error.diagnosis.refused' },
  picture: { textKey: 'error.diagnosis.picture' },
  model_not_found: { textKey: 'error.diagnosis.model_not_found' },
  context_too_long: { textKey: 'error.diagnosis.context_too_long' },
  mcp: { textKey: 'error.diagnosis.mcp' },
  server: { textKey: 'error.diagnosis.server' },
  no_response: { textKey: 'error.no_response' },
  tool_call_limit_reached: { textKey: 'error.tool_call_limit_reached' },

  // ---- without a text of their own
  /** An error message of a service; pages work out from its words what it means. */
  service: {},
  /** Everything else. The message comes from the application or the system and is not interpreted. */
  other: {},
} satisfies Record<string, FailureRow>

export type FailureKind = keyof typeof rows

const failureRows: Record<FailureKind, FailureRow> = rows

const kindsByCode = new Map<string, FailureKind>(
  Object.entries(failureRows).flatMap(([kind, { codes = [] }]) =>
    [kind, ...codes].map((code) => [code, kind as FailureKind] as const),
  ),
)

/** Key of the text that explains a kind to the user. */
export const getFailureTextKey = (kind: FailureKind | undefined): string | undefined =>
  kind && failureRows[kind].textKey

/** An error that pages explain in the person's language; `message` is for the log. */
export class KnownError extends Error {
  constructor(
    readonly kind: FailureKind,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

/** The kind that an error, or its serialized record, tells by its own fields. */
export function kindOf(failure: object): FailureKind | undefined {
  const { kind, i18nKey, code, name, syscall, errors } = failure as Record<string, unknown>
  // A program that can't be started also fails with ENOENT, but is no missing file.
  const given = [kind, i18nKey, String(syscall).startsWith('spawn') ? undefined : code, name]
  const found = given.map((word) => kindsByCode.get(word as string)).find(Boolean)
  // A firewall refuses connections with the codes of a denied file. For several addresses Node.js reports all errors
  // together.
  const isConnection = syscall === 'connect' || Array.isArray(errors)
  return found === 'file_refused' && isConnection ? 'network' : found
}

export interface FailureFacts {
  kind: FailureKind
  /** Path of the file that the error is about. */
  path?: string
}

/** The kind of an error, sent to pages with it, so that nobody has to guess it from the message. */
export function describeFailure(error: Error, depth = 0): FailureFacts {
  const kind = kindOf(error)
  if (kind) {
    const { path } = error as { path?: unknown }
    return typeof path === 'string' ? { kind, path } : { kind }
  }
  // An error that only repeats its cause is of the cause's kind. After several attempts the cause is the last error.
  const { cause, lastError } = error as Error & { lastError?: unknown }
  const reason = cause ?? lastError
  if (reason instanceof Error && depth < MAX_CAUSES && repeats(error, reason)) {
    const inner = describeFailure(reason, depth + 1)
    if (inner.kind !== 'other') return inner
  }
  return { kind: isFromService(error) ? 'service' : 'other' }
}

const MAX_CAUSES = 5
/** Messages of Node.js for any failed request; only the cause tells what happened. */
const FETCH_WORDS: ReadonlySet<string> = new Set(['fetch failed', 'terminated'])

const repeats = ({ message }: Error, cause: Error): boolean =>
  FETCH_WORDS.has(message) || (Boolean(cause.message) && String(message).includes(cause.message))

/** Whether a service reported the error: it has an HTTP status, or comes from the SDKs for models and MCP servers. */
const isFromService = (error: Error & { statusCode?: unknown; status?: unknown }): boolean =>
  /^(?:AI_|Mcp)/.test(error.name) || [error.statusCode, error.status].some((status) => Number(status) >= 400)
