export { useMcpServers } from './useMcpServers'
