import type { AgentSession } from '@shared/data/agent'
import { createFilePathHandle } from '@shared/data/file'
import { nameOfPath } from '@shared/utils/nameOfPath'
import { ActivityIcon, FolderIcon, ListIcon, ListTodoIcon } from 'lucide-react'
import { createContext, lazy, type ReactNode, Suspense, use, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { HoverCard, HoverCardContent, HoverCardTrigger, say } from '@renderer/components/kit'
import type { MessageListActions } from '@renderer/components/message-list'
import { useLatest } from '@renderer/hooks/useLatest'
import { usePreference } from '@renderer/hooks/usePreference'
import { resolveInlineFilePath } from '@renderer/services/files/inlineFilePath'
import { ipcApi } from '@renderer/services/ipcApi'
import {
  RESOURCE_PANE_TAB,
  type RightPanelCapability,
  RightPanelProvider,
  RightPanelShortcut,
  useClassicLayoutRightPaneOpen,
  useRightPanelActions,
  useRightPanelState,
} from '@renderer/shell/conversation-shell'

import { resolveWorkspacePath } from './workspacePath'

const STATUS = 'status'
export const FILES = 'files'
const FLOW = 'flow'
const TRACE = 'trace'

const StatusPanel = lazy(async () => ({ default: (await import('./StatusPanel')).StatusPanel }))
const StatusPreview = lazy(async () => ({ default: (await import('./StatusHighlights')).StatusPreview }))
const FilesPanel = lazy(async () => ({ default: (await import('./files/FilesPanel')).FilesPanel }))
const FlowPanel = lazy(async () => ({ default: (await import('./FlowPanel')).FlowPanel }))
const TracePanel = lazy(async () => ({ default: (await import('./TracePanel')).TracePanel }))

export interface ToolFlow {
  toolCallId: string
  title: string
}

interface PaneScope {
  /** The list of sessions, in the layout that has it here. */
  resourcePane: ReactNode
  session: AgentSession | undefined
  isDeveloper: boolean
  /** What a helper does, while somebody looks at it. */
  flow: ToolFlow | undefined
  file: string | undefined
  onFileChange: (path: string | undefined) => void
}

/** What can stand beside a session. */
const panels: readonly RightPanelCapability<PaneScope>[] = [
  {
    resolve: ({ resourcePane }, t) =>
      resourcePane
        ? { id: RESOURCE_PANE_TAB, instanceKey: RESOURCE_PANE_TAB, title: t('agent.session.list') }
        : null,
    component: ({ scope }) => scope.resourcePane,
  },
  {
    resolve: ({ session }, t) =>
      session
        ? {
            id: FILES,
            instanceKey: session.workspace.path,
            title: t('agent.right_pane.tabs.files'),
            canMaximize: true,
          }
        : null,
    component: ({ scope: { session, file, onFileChange } }) => (
      <Suspense>
        <FilesPanel workspace={session!.workspace} file={file} onFileChange={onFileChange} />
      </Suspense>
    ),
  },
  {
    resolve: ({ session }, t) =>
      session
        ? {
            id: STATUS,
            instanceKey: session.id,
            title: t('agent.right_pane.tabs.status'),
            canMaximize: true,
          }
        : null,
    component: ({ scope: { session } }) => (
      <Suspense>
        <StatusPanel session={session!} />
      </Suspense>
    ),
  },
  {
    resolve: ({ session, isDeveloper }, t) =>
      session && isDeveloper
        ? { id: TRACE, instanceKey: session.id, title: t('trace.label'), canMaximize: true }
        : null,
    component: ({ scope: { session } }) => (
      <Suspense>
        <TracePanel session={session!} />
      </Suspense>
    ),
  },
  {
    resolve: ({ session, flow }) =>
      session && flow
        ? { id: FLOW, instanceKey: flow.toolCallId, title: flow.title, canMaximize: true }
        : null,
    component: ({ scope: { session, flow } }) => (
      <Suspense>
        <FlowPanel session={session!} flow={flow!} />
      </Suspense>
    ),
  },
]

type PaneActions = Required<Pick<MessageListActions, 'openAgentToolFlow' | 'openArtifactFile'>>
const PaneActionsContext = createContext<PaneActions | null>(null)

/** What messages and lists can show beside the session. */
export function usePaneActions(): PaneActions {
  const actions = use(PaneActionsContext)
  if (!actions) throw new Error('There is no right pane here')
  return actions
}

interface SessionRightPaneProviderProps {
  session: AgentSession | undefined
  resourcePane?: ReactNode
  present?: boolean
  children: ReactNode
}

/** Lives as long as the page; another session begins with nothing chosen. */
export function SessionRightPaneProvider({
  session,
  resourcePane,
  present,
  children,
}: SessionRightPaneProviderProps) {
  const isClassic = resourcePane !== undefined
  const [isListOpen, setIsListOpen] = useClassicLayoutRightPaneOpen('agent', {
    enabled: isClassic,
    defaultOpen: true,
  })
  const [isDeveloper] = usePreference('app.developer_mode.enabled')
  const [chosen, setChosen] = useState<{ sessionId?: string; flow?: ToolFlow; file?: string }>({})
  const sessionId = session?.id
  const { flow, file } = chosen.sessionId === sessionId ? chosen : {}
  const scope = useMemo(
    () => ({
      resourcePane,
      session,
      isDeveloper,
      flow,
      file,
      onFileChange: (path: string | undefined) => setChosen({ sessionId, flow, file: path }),
    }),
    [resourcePane, session, isDeveloper, sessionId, flow, file],
  )
  return (
    <RightPanelProvider
      capabilities={panels}
      scope={scope}
      defaultPanelId={isClassic ? RESOURCE_PANE_TAB : STATUS}
      defaultOpen={isListOpen}
      onOpenChange={(isOpen) => setIsListOpen(isOpen)}
      present={present}
    >
      <PaneActionsProvider
        workspacePath={session?.workspace.path ?? ''}
        onFlow={(next) => setChosen({ sessionId, file, flow: next })}
        onFile={(path) => setChosen({ sessionId, flow, file: path })}
      >
        {children}
      </PaneActionsProvider>
    </RightPanelProvider>
  )
}

interface PaneActionsProviderProps {
  workspacePath: string
  onFlow: (flow: ToolFlow) => void
  onFile: (path: string | undefined) => void
  children: ReactNode
}

function PaneActionsProvider({ workspacePath, onFlow, onFile, children }: PaneActionsProviderProps) {
  const { requestOpen } = useRightPanelActions()
  const latest = useLatest({ workspacePath, onFlow, onFile, requestOpen })
  const [newest] = useState(createNewest)
  // What was asked for in another session is no longer wanted there.
  useEffect(() => void newest(), [newest, workspacePath])
  const actions = useMemo<PaneActions>(
    () => ({
      openAgentToolFlow({ toolCallId, title }) {
        latest.current.onFlow({ toolCallId, title })
        latest.current.requestOpen(FLOW, { userInitiated: true })
      },
      async openArtifactFile(written) {
        const { workspacePath } = latest.current
        const isNewest = newest()
        latest.current.requestOpen(FILES, { userInitiated: true })
        const exact = resolveWorkspacePath(workspacePath, written)
        // In a sentence marks stand around it, and a line behind it. But names may end with such marks, too.
        const bare = resolveWorkspacePath(workspacePath, resolveInlineFilePath(written))
        const exactKind = await kindOf(exact)
        const isFolder = (exactKind ?? (bare === exact ? undefined : await kindOf(bare))) === 'directory'
        if (!isNewest()) return
        const path = exactKind ? exact : bare
        latest.current.onFile(isFolder ? undefined : path)
        // The keyboard stays in the message.
        say(nameOfPath(path))
      },
    }),
    [latest, newest],
  )
  return <PaneActionsContext value={actions}>{children}</PaneActionsContext>
}

/** Each call takes the place of the one before, and answers whether it still has it. */
function createNewest(): () => () => boolean {
  let count = 0
  return () => {
    const own = (count += 1)
    return () => own === count
  }
}

async function kindOf(path: string): Promise<'file' | 'directory' | undefined> {
  try {
    return (await ipcApi.request('file.get_metadata', createFilePathHandle(path)))?.kind
  } catch {
    // The preview says what is wrong with it.
    return undefined
  }
}

/** What the agent does can be seen without opening the panel. */
function StatusShortcut({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { presentationOpen, presentationMaximized } = useRightPanelState()
  const shortcut = (
    <RightPanelShortcut
      tab={STATUS}
      label={t('agent.right_pane.tabs.status')}
      icon={<ListTodoIcon size={18} />}
      tooltip={false}
    />
  )
  if (presentationOpen || presentationMaximized) return shortcut
  return (
    <HoverCard openDelay={150} closeDelay={100}>
      <HoverCardTrigger asChild>
        <span>{shortcut}</span>
      </HoverCardTrigger>
      <HoverCardContent align="end" sideOffset={8}>
        <Suspense>
          <StatusPreview sessionId={sessionId} />
        </Suspense>
      </HoverCardContent>
    </HoverCard>
  )
}

export function SessionRightPaneShortcuts({ session }: { session: AgentSession | undefined }) {
  const { t } = useTranslation()
  return (
    <>
      <RightPanelShortcut
        tab={RESOURCE_PANE_TAB}
        label={t('agent.session.list')}
        icon={<ListIcon size={18} />}
      />
      <RightPanelShortcut
        tab={FILES}
        label={t('agent.right_pane.tabs.files')}
        icon={<FolderIcon size={18} />}
      />
      {session && <StatusShortcut sessionId={session.id} />}
      <RightPanelShortcut tab={TRACE} label={t('trace.label')} icon={<ActivityIcon size={18} />} />
    </>
  )
}
