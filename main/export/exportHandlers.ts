import type { HandlersOf } from '@shared/ipc/define'
import type { exportRoutes } from '@shared/ipc/export'

import { callingWindow } from '../services/windows/callingWindow'
import { exportToExcel, exportToWord } from './ExportService'
import { getFilesByVaultName, getVaults } from './obsidianVaults'
import { exportToPdf, print } from './PrintService'

export const exportHandlers: HandlersOf<typeof exportRoutes> = {
  'export.word.from_markdown': ({ fileName, ...payload }, context) =>
    exportToWord(payload, fileName, callingWindow(context).window),
  'export.pdf.from_markdown': (payload, context) => exportToPdf(payload, callingWindow(context).window),
  'export.excel.from_table': ({ rows, fileName }, context) =>
    exportToExcel(rows, fileName, callingWindow(context).window),
  'export.print.markdown': print,
  'export.obsidian.get_vaults': getVaults,
  'export.obsidian.get_files': ({ vaultName }) => getFilesByVaultName(vaultName),
}
