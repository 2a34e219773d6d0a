export { computeMinimalMoves, reorderLocally } from './minimalMoves'
export { type ReorderOptions, useReorder } from './useReorder'
