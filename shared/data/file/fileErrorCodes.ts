/** Codes of errors that the file routes return; pages compare them. */
export const fileErrorCodes = {
  /** The default program would execute the file, so it is not opened; pages show it in its folder instead. */
  OPEN_BLOCKED_UNSAFE_TYPE: 'FILE_OPEN_BLOCKED_UNSAFE_TYPE',
  /** The file was changed by someone else since it was read. */
  STALE_VERSION: 'FILE_STALE_VERSION',
  /** The new content is stored, but the file's entry is not updated yet: read the file again. */
  COMMITTED_METADATA_PENDING: 'FILE_COMMITTED_METADATA_PENDING',
  /** Another file in the same folder has the new name. */
  NAME_TAKEN: 'FILE_NAME_TAKEN',
  DIRECTORY_TREE_STOPPED: 'FILE_DIRECTORY_TREE_STOPPED',
} as const
