import type JSZip from 'jszip'
import type { OfficeAttachment, OfficeContentNode } from 'officeparser'

import { escapeMarkup } from '../../../../shared/utils/escapeMarkup.ts'

const CHART = /\/charts\/chart\d+\.xml$/

/**
 * The reader gives the figures of charts only with all pictures and films, which may be more than there is memory for. Says whether
 * there are charts.
 */
export function leaveMediaOut(archive: JSZip): boolean {
  archive.remove('ppt/media').remove('word/media')
  return archive.file(CHART).length > 0
}

/** A chart as the table that it shows, if its figures are known; undefined for all else. */
export function drawChart(
  { type, metadata }: OfficeContentNode,
  attachments: readonly OfficeAttachment[],
): string | undefined {
  const { attachmentName } = (metadata ?? {}) as { attachmentName?: string }
  const chart = attachments.find(({ name }) => name === attachmentName)?.chartData
  if (type !== 'chart') return undefined
  if (!chart) return ''
  const { title = '', dataSets, labels, labelIndexes } = chart
  const names = dataSets.map(({ name = '' }) => name)
  const rows = labels.map((label, at) => [
    label,
    ...dataSets.map(({ values, shownValues = values, valueIndexes }) => {
      const point = labelIndexes?.[at] ?? at
      return shownValues[valueIndexes ? valueIndexes.indexOf(point) : point] ?? ''
    }),
  ])
  const write = (cells: readonly string[], tag: 'th' | 'td') =>
    `<tr>${cells.map((cell) => `<${tag}>${escapeMarkup(cell)}</${tag}>`).join('')}</tr>`
  const table = [write(['', ...names], 'th'), ...rows.map((row) => write(row, 'td'))].join('')
  return `<p><b>${escapeMarkup(title)}</b></p><table>${table}</table>`
}
