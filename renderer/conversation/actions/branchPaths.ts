/** What is out of date when the tree of a topic has changed. */
export const branchPaths = (topicId: string): string[] => [`/topics/${topicId}`, `/topics/${topicId}/*`]
