import fs from 'node:fs/promises'
import path from 'node:path'

import type { McpServerRecord } from '@shared/data/mcp'
import type { McpPackageUpload } from '@shared/ipc/mcp'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { application } from '../../core/application'
import { replaceFolder } from '../../core/atomicFiles/replaceFolder'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { mcpServerService } from '../../data/mcp/McpServerService'
import { type PackageFormat, validatePackageUploadPayload } from './checkUpload'
import { readManifest } from './manifest'
import { ensurePathWithin, restorePackageFolders } from './packageFolders'

const logger = loggerService.withContext('McpPackageService')

/** Servers that come as one file: each is unpacked into a folder of its own. */
@Injectable('McpPackageService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['DbService'])
export class McpPackageService extends BaseService {
  private readonly installations = new KeyedMutex()

  protected override async onInit(): Promise<void> {
    await restorePackageFolders(application.getPath('feature.mcp'))
  }

  uploadMcpb = (fileBuffer: Uint8Array, fileName: string) => this.upload(fileBuffer, fileName, 'mcpb')
  uploadDxt = (fileBuffer: Uint8Array, fileName: string) => this.upload(fileBuffer, fileName, 'dxt')

  /** Never fails: whatever is wrong with a package is an answer. */
  private async upload(
    fileBuffer: Uint8Array,
    fileName: string,
    packageFormat: PackageFormat,
  ): Promise<McpPackageUpload> {
    try {
      return { success: true, data: await this.install(fileBuffer, fileName, packageFormat) }
    } catch (error) {
      logger.error(`${packageFormat.toUpperCase()} upload error:`, error)
      return { success: false, error: getErrorMessage(error) }
    }
  }

  private async install(fileBuffer: Uint8Array, fileName: string, packageFormat: PackageFormat) {
    const bytes = validatePackageUploadPayload(fileBuffer, fileName, packageFormat)
    const { openArchive } = await import('./unpack')
    const archive = await openArchive(bytes)
    const text = await archive.readManifest()
    if (text === undefined) throw new Error(`manifest.json not found in ${packageFormat.toUpperCase()} file`)
    const manifest = readManifest(text, packageFormat)
    const base = application.getPath('feature.mcp')
    const extractDir = ensurePathWithin(base, `${base}${path.sep}server-${manifest.name}`)
    await this.installations.runExclusive(extractDir, async () => {
      // Windows moves no folder in which somebody works.
      for (const { id } of serversIn(extractDir))
        await application.get('McpRuntimeService').closeClientsForServer(id)
      await replaceFolder(extractDir, (folder) => archive.unpackTo(folder))
    })
    return { manifest, extractDir }
  }

  /** Of a server that is being removed; false when it stays, for instance because another server uses it. */
  async cleanupPackageServer({ id, dxtPath }: McpServerRecord): Promise<boolean> {
    if (!dxtPath || serversIn(dxtPath).some((other) => other.id !== id)) return false
    await fs.rm(ensurePathWithin(application.getPath('feature.mcp'), dxtPath), {
      recursive: true,
      force: true,
    })
    return true
  }
}

const serversIn = (folder: string): McpServerRecord[] =>
  mcpServerService
    .list()
    .items.filter(({ dxtPath }) => dxtPath && path.resolve(dxtPath) === path.resolve(folder))
