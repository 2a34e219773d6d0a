import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** Places where backups are stored. Their settings are under "data.backup.<target>.…". */
export const backupTargetSchema = z.enum(['webdav', 's3', 'local', 'nutstore'])
export type BackupTarget = z.infer<typeof backupTargetSchema>

const backupFileSchema = z.object({
  fileName: z.string(),
  /** In the target's own format, which `new Date` can parse; empty when unknown. */
  modifiedTime: z.string(),
  size: z.number(),
})
export type BackupFileRecord = z.infer<typeof backupFileSchema>

export interface BackupProgressEvent {
  stage: string
  /** 0 to 100. */
  progress: number
  total: 100
}

/** Codes of failed backups and restores that pages explain in the user's language. */
export const backupErrorCodes = {
  BUSY: 'BACKUP_BUSY',
  NOT_FOUND: 'BACKUP_NOT_FOUND',
  NOT_THIS_APP: 'BACKUP_NOT_THIS_APP',
  UNSUPPORTED_VERSION: 'BACKUP_UNSUPPORTED_VERSION',
  /** The archive is truncated, or its content was altered. */
  INCOMPLETE: 'BACKUP_INCOMPLETE',
  /** The application's own data are damaged, so no backup was stored. */
  DAMAGED_DATA: 'BACKUP_DAMAGED_DATA',
  OWN_FOLDER: 'BACKUP_OWN_FOLDER',
  NO_FOLDER: 'BACKUP_NO_FOLDER',
  NOT_WRITABLE: 'BACKUP_NOT_WRITABLE',
  DISK_FULL: 'BACKUP_DISK_FULL',
  SERVER_FULL: 'BACKUP_SERVER_FULL',
  WRONG_ADDRESS: 'BACKUP_WRONG_ADDRESS',
  NO_BUCKET: 'BACKUP_NO_BUCKET',
  WRONG_PASSWORD: 'BACKUP_WRONG_PASSWORD',
  WRONG_PAIRING_CODE: 'BACKUP_WRONG_PAIRING_CODE',
} as const
export type BackupErrorCode = (typeof backupErrorCodes)[keyof typeof backupErrorCodes]

/** Result of an automatic backup. */
const autoBackupEventSchema = z.object({
  id: z.number(),
  type: backupTargetSchema,
  /** "warning": the backup is stored, but older ones could not be removed. */
  status: z.enum(['succeeded', 'warning', 'failed']),
  errorMessage: z.string().optional(),
  /** One of the `backupErrorCodes`, when the failure has one. */
  errorCode: z.string().optional(),
})
export type AutoBackupEvent = z.infer<typeof autoBackupEventSchema>

const outcomeSchema = z.object({
  /** The path of the archive in a folder, or its name on a server. */
  result: z.string(),
  /** Whether older backups could not be removed, though this one is stored. */
  cleanupFailed: z.boolean(),
})

export const restoreOutcomeSchema = z.object({
  /** Only "completed" means that the backup's data were restored; otherwise the data are unchanged. */
  state: z.enum(['completed', 'failed', 'expired']),
  reason: z.string().optional(),
  /** Set when the backup seems to come from someone else: whatever would start by itself is switched off. */
  switchedOff: z.boolean().optional(),
  time: z.number(),
})
export type RestoreOutcome = z.infer<typeof restoreOutcomeSchema>

/** Whether the user confirms that the backup is their own. In any other, what would start by itself is switched off. */
const isOwn = z.boolean().optional()
const restoreSourceSchema = z.union([
  z.object({ path: z.string(), isOwn }),
  z.object({ target: backupTargetSchema, fileName: z.string().min(1), isOwn }),
])
export type RestoreSource = z.infer<typeof restoreSourceSchema>

/** Returned only when the backup's keys are encrypted and can't be decrypted yet; otherwise the program restarts. */
const waitingRestoreSchema = z.object({ needs: z.literal('passphrase'), wasWrong: z.boolean() }).optional()

export const backupRoutes = {
  /** Suggests a name for a new backup. */
  'backup.suggest_name': defineRoute({ input: nothing, output: z.string() }),
  /** Uses the settings of the target. Without a file name, the backup gets one by which old backups are recognised. */
  'backup.create': defineRoute({
    input: z.object({ target: backupTargetSchema, fileName: z.string().min(1).optional() }),
    output: outcomeSchema,
  }),
  /** Creates a backup in a folder that the user has just chosen. */
  'backup.create_in_folder': defineRoute({
    input: z.object({ folder: z.string(), skipFiles: z.boolean() }),
    output: z.object({ path: z.string() }),
  }),
  'backup.list': defineRoute({
    input: z.object({ target: backupTargetSchema }),
    output: z.array(backupFileSchema),
  }),
  /** Looks up the target's newest backup, if that is unknown; the result is written to the shared cache. */
  'backup.find_last': defineRoute({ input: z.object({ target: backupTargetSchema }), output: nothing }),
  /** Lists a folder at Nutstore, so that the user can choose one. Uses the user name and password from the settings. */
  'backup.list_nutstore_folder': defineRoute({
    input: z.object({ folder: z.string() }),
    output: z.array(
      z.object({
        filename: z.string(),
        basename: z.string(),
        lastmod: z.string(),
        size: z.number(),
        type: z.enum(['directory', 'file']),
      }),
    ),
  }),
  'backup.create_nutstore_folder': defineRoute({
    input: z.object({ folder: z.string() }),
    output: nothing,
  }),
  'backup.delete': defineRoute({
    input: z.object({ target: backupTargetSchema, fileName: z.string().min(1) }),
    output: nothing,
  }),
  /**
   * Prepares a restore. Nothing changes before the program restarts, which it does by itself. Throws an error when the
   * backup can't be used.
   */
  'backup.restore': defineRoute({
    input: restoreSourceSchema,
    output: waitingRestoreSchema,
  }),
  /** Continues a restore that waits for a passphrase. Without one, everything but the keys is restored. */
  'backup.continue_restore': defineRoute({
    input: z.object({ passphrase: z.string().optional() }),
    output: waitingRestoreSchema,
  }),
  'backup.cancel_restore': defineRoute({ input: nothing, output: nothing }),
  /** Result of the restore that this start has completed; it stays until it is acknowledged. */
  'backup.get_restore_outcome': defineRoute({ input: nothing, output: restoreOutcomeSchema.nullable() }),
  'backup.acknowledge_restore_outcome': defineRoute({ input: nothing, output: nothing }),

  /**
   * With a passphrase, backups contain the API keys of services, encrypted with it; without one they leave them out.
   */
  'backup.has_passphrase': defineRoute({ input: nothing, output: z.boolean() }),
  'backup.set_passphrase': defineRoute({
    input: z.object({ passphrase: z.string().min(1).nullable() }),
    output: nothing,
  }),

  'backup.get_auto_sync_state': defineRoute({
    input: nothing,
    output: z.object({
      /** Warnings and failures that no window has shown yet. */
      pendingNotifications: z.array(autoBackupEventSchema),
    }),
  }),
  'backup.acknowledge_auto_sync_notification': defineRoute({
    input: z.object({ type: backupTargetSchema, id: z.number() }),
    output: nothing,
  }),
}

export interface BackupEvents {
  'backup.auto_sync_state_changed': AutoBackupEvent
  'backup.progress': BackupProgressEvent
  'backup.restore_progress': BackupProgressEvent
}
