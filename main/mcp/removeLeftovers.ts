import type { McpServerRecord } from '@shared/data/mcp'

import { application } from '../core/application'
import { mcpServerService } from '../data/mcp/McpServerService'
import { getServerLogger } from './logs/serverLogger'
import { findStorage } from './signIn/JsonFileStorage'

/** Of a server that is about to be deleted. What can't be removed stays: the server goes all the same. */
export async function removeLeftovers(server: McpServerRecord): Promise<void> {
  const logger = getServerLogger(server)
  const others = mcpServerService.list().items.filter(({ id }) => id !== server.id)
  const { baseUrl } = server
  if (baseUrl && others.some((other) => other.baseUrl === baseUrl)) {
    logger.debug('Skipped OAuth token cleanup; baseUrl still in use by another server')
  } else if (baseUrl) {
    try {
      await findStorage(baseUrl).clear()
      logger.debug('Cleaned up OAuth token file')
    } catch (error) {
      logger.error('Failed to cleanup OAuth token file', error)
    }
  }
  try {
    if (await application.get('McpPackageService').cleanupPackageServer(server))
      logger.debug('Cleaned up package server directory')
  } catch (error) {
    logger.error('Failed to cleanup package server', error)
  }
}
