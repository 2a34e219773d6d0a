export { computeMinimalMoves, reorderLocally } from './minimalMoves'
export { useReorder } from './useReorder'
