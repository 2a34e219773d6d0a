/**
 * Why a document's text can't be read, as told to models and written to records and the log; pages have texts of their
 * own.
 */
export const DOCUMENT_FAULTS = {
  locked: 'The document is locked with a password.',
  damaged: 'The document is damaged, or not what its name says.',
  'too-large': 'The document is too large to be read.',
  empty: 'No text found in the document. Its pages may be pictures.',
  unsupported: 'Documents of this kind cannot be read. Save it in a newer format and try again.',
} as const

export type DocumentFault = keyof typeof DOCUMENT_FAULTS
