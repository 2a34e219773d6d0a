/** The file in the store's folder that holds the bytes of an internal entry. */
export const blobName = (id: string, ext: string | null): string => (ext ? `${id}.${ext}` : id)
