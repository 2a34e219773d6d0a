export { useMcpServer, useMcpServerMutations, useMcpServers } from './useMcpServers'
export { useMcpServerTitle } from './useMcpServerTitle'
export { type McpRuntimeStatus, useMcpRuntimeStatus } from './useMcpRuntimeStatus'
