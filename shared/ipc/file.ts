import { z } from 'zod'

import {
  AbsoluteFilePathSchema,
  createInternalEntryInputSchema,
  DirectoryTreeOptionsSchema,
  type FileEntry,
  FileHandleSchema,
  FileVersionSchema,
  type PhysicalFileMetadata,
  SafeNameSchema,
  type SerializedTreeNode,
  type TreeMutationPayload,
} from '../data/file'
import { defineRoute, nothing } from './define'

/** Most ids in one request; longer lists are sent in several. */
export const FILE_IPC_BATCH_SIZE = 200
/** Most files that one request can add. */
export const FILE_IPC_CREATE_BATCH_SIZE = 50

const id = z.string().min(1)
const ids = z.strictObject({ ids: z.array(id).max(FILE_IPC_BATCH_SIZE) })
const metadata = z.custom<PhysicalFileMetadata | null>()

/** Result of a batch: each id is listed once, as succeeded or as failed. */
const mutatingResult = z.object({
  succeeded: z.array(id),
  failed: z.array(z.object({ id, error: z.string() })),
})
export type MutatingBatchResult = z.infer<typeof mutatingResult>

const creatingResult = z.object({
  succeeded: z.array(z.object({ id, sourceRef: z.string() })),
  failed: z.array(z.object({ sourceRef: z.string(), error: z.string() })),
})
export type CreatingBatchResult = z.infer<typeof creatingResult>

const danglingStateSchema = z.enum(['present', 'missing', 'unknown'])
/** Whether the file behind an entry is there. */
export type DanglingState = z.infer<typeof danglingStateSchema>

/** Operations on files. Errors have one of the `fileErrorCodes`, where pages must tell them apart. */
export const fileRequestSchemas = {
  /**
   * Reads a file or a range of it. Callers that read several ranges compare the versions, since the file may change in
   * between.
   */
  'file.read': defineRoute({
    input: z.strictObject({
      handle: FileHandleSchema,
      options: z.discriminatedUnion('mode', [
        z.strictObject({ mode: z.literal('full'), encoding: z.enum(['binary', 'text', 'base64']) }),
        z.strictObject({
          mode: z.literal('range'),
          offset: z.int().nonnegative(),
          length: z.int().positive(),
        }),
      ]),
    }),
    output: z.object({
      /** A `Uint8Array` for "binary" and for ranges. */
      content: z.union([z.instanceof(Uint8Array), z.string()]),
      mime: z.string(),
      version: FileVersionSchema,
    }),
  }),
  /** Replaces the content of a file. Fails with `STALE_VERSION` if the file has changed since it was read. */
  'file.write_if_unchanged': defineRoute({
    input: z.strictObject({
      handle: FileHandleSchema,
      data: z.instanceof(Uint8Array),
      expectedVersion: FileVersionSchema,
    }),
    output: FileVersionSchema,
  }),
  /**
   * Like "file.write_if_unchanged", for a small change in a long text. `at` is a string index. Returns null when the
   * file does not contain `removed` there: then the whole text has to be written.
   */
  'file.edit_if_unchanged': defineRoute({
    input: z.strictObject({
      handle: FileHandleSchema,
      edit: z.strictObject({ at: z.int().nonnegative(), removed: z.string(), added: z.string() }),
      expectedVersion: FileVersionSchema,
    }),
    output: FileVersionSchema.nullable(),
  }),
  /** Null when the file doesn't exist. */
  'file.get_metadata': defineRoute({ input: FileHandleSchema, output: metadata }),
  /** Metadata by the keys of the items. */
  'file.batch_get_metadata': defineRoute({
    input: z.strictObject({
      items: z.array(z.strictObject({ key: z.string(), handle: FileHandleSchema })).max(FILE_IPC_BATCH_SIZE),
    }),
    output: z.record(z.string(), metadata),
  }),
  'file.batch_get_physical_paths': defineRoute({
    input: ids,
    output: z.record(z.string(), AbsoluteFilePathSchema.nullable()),
  }),
  'file.batch_get_dangling_states': defineRoute({
    input: ids,
    output: z.record(z.string(), danglingStateSchema),
  }),
  /** `sourceRef` is the path, the URL or the name of the item; without any, its index in the list. */
  'file.batch_create_internal_entries': defineRoute({
    input: z.strictObject({
      items: z.array(createInternalEntryInputSchema).max(FILE_IPC_CREATE_BATCH_SIZE),
    }),
    output: creatingResult,
  }),
  'file.batch_trash': defineRoute({ input: ids, output: mutatingResult }),
  'file.batch_restore': defineRoute({ input: ids, output: mutatingResult }),
  /** Deletes stored copies permanently; files that are only linked stay where they are. */
  'file.batch_permanent_delete': defineRoute({ input: ids, output: mutatingResult }),
  'file.empty_trash': defineRoute({ input: nothing, output: mutatingResult }),
  /** Renames a file; `newName` has no extension. A linked file is renamed on the disk. */
  'file.rename': defineRoute({
    input: z.strictObject({ id, newName: SafeNameSchema }),
    output: z.custom<FileEntry>(),
  }),
  /** Opens a file with the system's default program. Fails with `OPEN_BLOCKED_UNSAFE_TYPE` if that would execute it. */
  'file.open': defineRoute({ input: FileHandleSchema, output: nothing }),
  'file.show_in_folder': defineRoute({ input: FileHandleSchema, output: nothing }),

  /**
   * Watches a folder for the calling window. Changes since the snapshot are held back until "file.tree.activate" is
   * called with its revision; then they are sent as "file.tree.mutation".
   */
  'file.tree.create': defineRoute({
    input: z.strictObject({
      rootPath: AbsoluteFilePathSchema,
      options: DirectoryTreeOptionsSchema.optional(),
    }),
    output: z.object({
      treeId: id,
      revision: z.literal(0),
      snapshot: z.custom<SerializedTreeNode>(),
      /** False when the system can't watch more folders: the tree is correct, but will not be updated. */
      isLive: z.boolean(),
    }),
  }),
  /** Returns false when the tree no longer exists, or belongs to another window: create a new one. */
  'file.tree.activate': defineRoute({
    input: z.strictObject({ treeId: id, revision: z.int().nonnegative() }),
    output: z.boolean(),
  }),
  'file.tree.dispose': defineRoute({ input: z.strictObject({ treeId: id }), output: nothing }),
  /** Reports a rename that the page has made on the disk, so that the tree sends one event for it. */
  'file.tree.rename': defineRoute({
    input: z.strictObject({ treeId: id, oldPath: AbsoluteFilePathSchema, newName: SafeNameSchema }),
    output: z.boolean(),
  }),
  /** Checks a folder at once, for a page that has created something there and waits for it. */
  'file.tree.look': defineRoute({
    input: z.strictObject({ treeId: id, folder: AbsoluteFilePathSchema }),
    output: nothing,
  }),
}

export interface FileEvents {
  /** A page has moved or renamed a file on the disk, or a folder with everything in it. */
  'file.moved': { from: string; to: string }
  /** Sent only to the window that watches the tree. */
  'file.tree.mutation': TreeMutationPayload
}
