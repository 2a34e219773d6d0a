export { useMcpServer, useMcpServerMutations, useMcpServers } from './useMcpServers'
export { type McpRuntimeStatus, useMcpRuntimeStatus, useMcpRuntimeStatusMap } from './useMcpRuntimeStatus'
