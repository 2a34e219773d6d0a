export * from './knowledgeBase'
export * from './knowledgeItem'
