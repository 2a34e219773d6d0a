export { usePins } from './usePins'
