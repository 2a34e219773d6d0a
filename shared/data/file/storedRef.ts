const PREFIX = 'file-entry:'

/** How a setting names a file of the store, where it could as well hold an emoji or an address. */
export const tagStoredFileRef = (fileEntryId: string): string => PREFIX + fileEntryId

/** The id of the file entry that the text names; nothing for every other text. */
export const avatarStoredId = (text: string): string | undefined =>
  text.startsWith(PREFIX) ? text.slice(PREFIX.length) || undefined : undefined
