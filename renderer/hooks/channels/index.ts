export { useChannels } from './useChannels'
