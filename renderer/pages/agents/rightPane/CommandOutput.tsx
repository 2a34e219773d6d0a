import { dirnameSimple } from '@shared/data/file'
import { nameOfPath } from '@shared/utils/nameOfPath'

import { FilePreview } from '@renderer/components/file-preview'
import { TerminalOutput } from '@renderer/components/message/tools/terminal/TerminalOutput'
import { useDirectoryTree } from '@renderer/hooks/directoryTree'

/** Where a command in the background writes what it says: its answer tells the model alone. */
export const findOutputFile = (output: unknown): string | undefined =>
  typeof output === 'string'
    ? /^Command running in background\b.*?\bOutput is being written to: (.+?\.output)\b/s.exec(output)?.[1]
    : undefined

/** A command in the background, and what it has said so far. */
export function CommandOutput({ command, file }: { command: string; file: string }) {
  const { root } = useDirectoryTree(dirnameSimple(file), {
    maxDepth: 1,
    respectGitignore: false,
    includeHidden: true,
    withStats: true,
  })
  return (
    <div data-ui="agents.command-output" className="flex h-full flex-col gap-2">
      <div className="shrink-0 px-3">
        <TerminalOutput content={command} commandMode maxHeight="8rem" />
      </div>
      <div className="min-h-0 flex-1">
        <FilePreview filePath={file} refreshKey={root?.children.get(nameOfPath(file))?.stats?.mtime} />
      </div>
    </div>
  )
}
