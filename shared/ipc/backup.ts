import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** Where backups go. What each needs to be reached stands in the settings "data.backup.<target>.…". */
export const backupTargetSchema = z.enum(['webdav', 's3', 'local', 'nutstore'])
export type BackupTarget = z.infer<typeof backupTargetSchema>

const backupFileSchema = z.object({
  fileName: z.string(),
  /** As the target tells it; `new Date` reads it. Empty when it doesn't say. */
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

/** Why a backup or a restore has failed, where pages explain it in the person's language. */
export const backupErrorCodes = {
  BUSY: 'BACKUP_BUSY',
  NOT_FOUND: 'BACKUP_NOT_FOUND',
  NOT_THIS_APP: 'BACKUP_NOT_THIS_APP',
  UNSUPPORTED_VERSION: 'BACKUP_UNSUPPORTED_VERSION',
  /** The archive is cut off, or its bytes are others. */
  INCOMPLETE: 'BACKUP_INCOMPLETE',
  /** The data themselves are damaged, so that nothing was stored. */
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

/** What has come of an automatic backup. */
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
  /** The backup is stored, but older ones could not be removed. */
  cleanupFailed: z.boolean(),
})

export const restoreOutcomeSchema = z.object({
  /** Only "completed" means that the data are those of the backup; else they are what they were before. */
  state: z.enum(['completed', 'failed', 'expired']),
  reason: z.string().optional(),
  /** It was made by somebody else, as far as is known, and waits with what it would begin by itself. */
  switchedOff: z.boolean().optional(),
  time: z.number(),
})
export type RestoreOutcome = z.infer<typeof restoreOutcomeSchema>

/** The person says that they made it themselves. Else what a strange one would begin by itself is switched off. */
const isOwn = z.boolean().optional()
const restoreSourceSchema = z.union([
  z.object({ path: z.string(), isOwn }),
  z.object({ target: backupTargetSchema, fileName: z.string().min(1), isOwn }),
])
export type RestoreSource = z.infer<typeof restoreSourceSchema>

/** There only when the keys of the backup are sealed and can't be opened yet; else the program starts anew. */
const waitingRestoreSchema = z.object({ needs: z.literal('passphrase'), wasWrong: z.boolean() }).optional()

export const backupRoutes = {
  /** The name that a backup made now would get. */
  'backup.suggest_name': defineRoute({ input: nothing, output: z.string() }),
  /** With the settings of the target. Without a name it gets one by which old backups are found again. */
  'backup.create': defineRoute({
    input: z.object({ target: backupTargetSchema, fileName: z.string().min(1).optional() }),
    output: outcomeSchema,
  }),
  /** Into a folder that the user has just chosen. */
  'backup.create_in_folder': defineRoute({
    input: z.object({ folder: z.string(), skipFiles: z.boolean() }),
    output: z.object({ path: z.string() }),
  }),
  'backup.list': defineRoute({
    input: z.object({ target: backupTargetSchema }),
    output: z.array(backupFileSchema),
  }),
  /** Has the target asked for its newest backup, where that isn't known; the shared cache then says it. */
  'backup.find_last': defineRoute({ input: z.object({ target: backupTargetSchema }), output: nothing }),
  /** For choosing one of the folders there; with the user and password in the settings. */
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
  /** Changes nothing before the program starts anew, which it does by itself. Fails with what is wrong. */
  'backup.restore': defineRoute({
    input: restoreSourceSchema,
    output: waitingRestoreSchema,
  }),
  /** For a restore that waits. Without a passphrase all but the keys is restored. */
  'backup.continue_restore': defineRoute({
    input: z.object({ passphrase: z.string().optional() }),
    output: waitingRestoreSchema,
  }),
  'backup.cancel_restore': defineRoute({ input: nothing, output: nothing }),
  /** How the restore ended that this start has finished. It stays until it is acknowledged. */
  'backup.get_restore_outcome': defineRoute({ input: nothing, output: restoreOutcomeSchema.nullable() }),
  'backup.acknowledge_restore_outcome': defineRoute({ input: nothing, output: nothing }),

  /** With a passphrase backups carry the keys of services, sealed with it; without one they leave them out. */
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
