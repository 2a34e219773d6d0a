import type { PartEntry } from '@shared/data/message'
import { FileTextIcon } from 'lucide-react'
import { z } from 'zod'

import { useOptionalMessageListActions } from '@renderer/components/message-list'

import { useRunAction } from '../../parts/useRunAction'
import { getFileName } from '../activity/toolActivity'

const reportArtifactsInputSchema = z.object({
  artifacts: z.array(z.object({ path: z.string(), description: z.string().optional() })),
  summary: z.string().optional(),
})

interface ReportArtifact {
  path: string
  description?: string
}

/** What an agent says it has made; a later word on a file takes the place of an earlier one. */
export function getReportArtifacts(reports: readonly unknown[]): ReportArtifact[] {
  const artifacts = new Map<string, ReportArtifact>()
  for (const report of reports) {
    for (const { path: given, description } of reportArtifactsInputSchema.safeParse(report).data?.artifacts ??
      []) {
      const path = given.trim()
      if (path) artifacts.set(path, { path, description })
    }
  }
  return [...artifacts.values()]
}

/** The files that an agent has made, each to be opened. */
export function MessageReportArtifacts({ entries }: { entries: readonly PartEntry[] }) {
  const artifacts = getReportArtifacts(entries.map(({ part }) => ('input' in part ? part.input : undefined)))
  if (artifacts.length === 0) return null
  return (
    <div data-ui="chat.message-report-artifacts" className="flex flex-col gap-2">
      {artifacts.map((artifact) => (
        <ReportArtifactFileCard key={artifact.path} artifact={artifact} />
      ))}
    </div>
  )
}

function ReportArtifactFileCard({ artifact: { path, description } }: { artifact: ReportArtifact }) {
  const { openArtifactFile, openPath } = useOptionalMessageListActions() ?? {}
  const run = useRunAction()
  const open = openArtifactFile ?? openPath
  return (
    <button
      type="button"
      title={path}
      disabled={!open}
      className="flex min-w-0 items-center gap-3 rounded-xl border bg-card px-3.5 py-2.5 text-left text-sm enabled:hover:bg-accent"
      onClick={() => run(() => open?.(path))}
    >
      <FileTextIcon size={18} aria-hidden className="shrink-0 text-icon" />
      <span className="flex min-w-0 flex-col">
        <span className="truncate font-medium">{getFileName(path)}</span>
        {description && <span className="truncate text-xs text-muted-foreground">{description}</span>}
      </span>
    </button>
  )
}
