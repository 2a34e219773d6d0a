const PREFIX = 'file-entry:'

/** Reference to a file in the store, for settings that may also hold an emoji or a URL. */
export const tagStoredFileRef = (fileEntryId: string): string => PREFIX + fileEntryId

/** Id of the file entry in such a reference; undefined for any other text. */
export const avatarStoredId = (text: string): string | undefined =>
  text.startsWith(PREFIX) ? text.slice(PREFIX.length) || undefined : undefined
