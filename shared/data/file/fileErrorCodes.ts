/** The codes of the errors that the file routes answer with; pages compare them. */
export const fileErrorCodes = {
  /** Its default program would run the file; pages show it in its folder instead. */
  OPEN_BLOCKED_UNSAFE_TYPE: 'FILE_OPEN_BLOCKED_UNSAFE_TYPE',
  /** Somebody else has written the file since it was read. */
  STALE_VERSION: 'FILE_STALE_VERSION',
  /** The new content is stored, but not yet noted in the file's entry: read the file again. */
  COMMITTED_METADATA_PENDING: 'FILE_COMMITTED_METADATA_PENDING',
  /** Another file beside it has the new name. */
  NAME_TAKEN: 'FILE_NAME_TAKEN',
  DIRECTORY_TREE_STOPPED: 'FILE_DIRECTORY_TREE_STOPPED',
} as const
