// Why an item could not be read, as its record says it; pages have texts of their own.

export const CONTAINER_CHILD_FAILURE_ERROR = 'One or more items in this folder failed'
export const EMPTY_DIRECTORY_ERROR = 'No files found in this folder that a knowledge base can read.'
export const KNOWLEDGE_ITEM_ERROR_INDEXING_INTERRUPTED =
  'Indexing was interrupted. Index the item anew to complete it.'
/** What follows it says what to do about pages that may be pictures. */
export const NO_TEXT_ERROR = 'No text found.'
