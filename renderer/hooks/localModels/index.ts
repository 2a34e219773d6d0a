export { useLocalModel } from './useLocalModel'
