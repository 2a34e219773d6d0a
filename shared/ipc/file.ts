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

/** The most ids that one request names; longer lists go in several. */
export const FILE_IPC_BATCH_SIZE = 200
/** The most files that one request adds. */
export const FILE_IPC_CREATE_BATCH_SIZE = 50

const id = z.string().min(1)
const ids = z.strictObject({ ids: z.array(id).max(FILE_IPC_BATCH_SIZE) })
const metadata = z.custom<PhysicalFileMetadata | null>()

/** Each id once, among those that worked or among those that didn't. */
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

/** Failures carry one of the `fileErrorCodes`, where pages must tell them apart. */
export const fileRequestSchemas = {
  /** The whole file or a part of it. Who reads several parts compares their versions. */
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
      /** Bytes for "binary" and for ranges. */
      content: z.union([z.instanceof(Uint8Array), z.string()]),
      mime: z.string(),
      version: FileVersionSchema,
    }),
  }),
  /** Refused with `STALE_VERSION` where the file is no longer as it was read. */
  'file.write_if_unchanged': defineRoute({
    input: z.strictObject({
      handle: FileHandleSchema,
      data: z.instanceof(Uint8Array),
      expectedVersion: FileVersionSchema,
    }),
    output: FileVersionSchema,
  }),
  /**
   * The same for a small change of a long text. `at` counts the characters before it, as strings do. Null where the file
   * doesn't say `removed` there: then the whole text has to be written.
   */
  'file.edit_if_unchanged': defineRoute({
    input: z.strictObject({
      handle: FileHandleSchema,
      edit: z.strictObject({ at: z.int().nonnegative(), removed: z.string(), added: z.string() }),
      expectedVersion: FileVersionSchema,
    }),
    output: FileVersionSchema.nullable(),
  }),
  /** Null where there is no such file. */
  'file.get_metadata': defineRoute({ input: FileHandleSchema, output: metadata }),
  /** By the keys of the items. */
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
  /** `sourceRef` is the path, the address or the name of the item; without any, its place in the list. */
  'file.batch_create_internal_entries': defineRoute({
    input: z.strictObject({
      items: z.array(createInternalEntryInputSchema).max(FILE_IPC_CREATE_BATCH_SIZE),
    }),
    output: creatingResult,
  }),
  'file.batch_trash': defineRoute({ input: ids, output: mutatingResult }),
  'file.batch_restore': defineRoute({ input: ids, output: mutatingResult }),
  /** Removes kept copies for good; files that are only linked stay where they are. */
  'file.batch_permanent_delete': defineRoute({ input: ids, output: mutatingResult }),
  'file.empty_trash': defineRoute({ input: nothing, output: mutatingResult }),
  /** The name without its extension. A linked file is renamed on the disk. */
  'file.rename': defineRoute({
    input: z.strictObject({ id, newName: SafeNameSchema }),
    output: z.custom<FileEntry>(),
  }),
  /** With the system's default program; refused with `OPEN_BLOCKED_UNSAFE_TYPE` where that would run the file. */
  'file.open': defineRoute({ input: FileHandleSchema, output: nothing }),
  'file.show_in_folder': defineRoute({ input: FileHandleSchema, output: nothing }),

  /**
   * Watches a folder for the calling window. The changes since the snapshot are held back until
   * "file.tree.activate" names its revision; then they come as "file.tree.mutation".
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
      /** False where the system has no watches left: the tree is right, but will not change. */
      isLive: z.boolean(),
    }),
  }),
  /** False: the tree is gone, or isn't this window's. Ask for a new one. */
  'file.tree.activate': defineRoute({
    input: z.strictObject({ treeId: id, revision: z.int().nonnegative() }),
    output: z.boolean(),
  }),
  'file.tree.dispose': defineRoute({ input: z.strictObject({ treeId: id }), output: nothing }),
  /** Tells the tree of a rename that the page has made on the disk, so that it arrives as one. */
  'file.tree.rename': defineRoute({
    input: z.strictObject({ treeId: id, oldPath: AbsoluteFilePathSchema, newName: SafeNameSchema }),
    output: z.boolean(),
  }),
  /** The page has made something in the folder and waits to go on with it, so the tree looks there at once. */
  'file.tree.look': defineRoute({
    input: z.strictObject({ treeId: id, folder: AbsoluteFilePathSchema }),
    output: nothing,
  }),
}

export interface FileEvents {
  /** A page has given a file of the disk, or a folder with all below it, another place or name. */
  'file.moved': { from: string; to: string }
  /** Only for the window that watches the tree. */
  'file.tree.mutation': TreeMutationPayload
}
