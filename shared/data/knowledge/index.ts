export * from './addKnowledge'
export * from './knowledgeBase'
export * from './knowledgeItem'
export * from './knowledgeSearch'
