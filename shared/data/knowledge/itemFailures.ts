// Errors as stored with items that could not be read. Pages show texts of their own for them.

export const CONTAINER_CHILD_FAILURE_ERROR = 'One or more items in this folder failed'
export const EMPTY_DIRECTORY_ERROR = 'No files found in this folder that a knowledge base can read.'
export const KNOWLEDGE_ITEM_ERROR_INDEXING_INTERRUPTED =
  'Indexing was interrupted. Index the item anew to complete it.'
/** Followed by a hint for documents whose pages may be images. */
export const NO_TEXT_ERROR = 'No text found.'
